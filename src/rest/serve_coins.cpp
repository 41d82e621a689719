/*
 * Tells a client which of the listed transaction outputs are unspent, and returns the contents of
 * those that are. The list comes from the path or from the request body, but not from both, and is
 * capped at REST_MAX_OUTPOINTS before any lookup. Lookups run under cs_main, with the mempool
 * locked as well when it is consulted, so the flags, coins and tip in a reply belong to one state.
 * Coins are listed for found outpoints alone, and a client pairs them up by walking the bitmap in
 * request order.
 */
#include "chain/active_chain.h"
#include "chain/coins.h"
#include "codec/json_encoding.h"
#include "kernel/cs_main.h"
#include "mempool/mempool.h"
#include "mempool/mempool_coins.h"
#include "rest/endpoints.h"
#include "rest/rest_server.h"
#include "serialize/streams.h"
#include "util/format.h"
#include "util/hex.h"
#include "util/number_parsing.h"
#include "util/text.h"
#include "util/uint256.h"
#include "validation/chainstate_manager.h"

#include <ios>
#include <optional>
#include <span>

namespace {

// A 32-byte transaction hash followed by a 4-byte index.
constexpr size_t OUTPOINT_SIZE = 36;
// Bounds the count before it is multiplied by OUTPOINT_SIZE. At the limit the product is
// 1,440,000,000, whereas a claimed count of 2^62 times 36 would wrap to 0 in 64 bits and pass the
// size comparison.
constexpr uint64_t MAX_OUTPOINT_COUNT = 40'000'000;

struct OutpointQuery {
    // Set by a leading "checkmempool" in the path, and for every non-empty body.
    bool check_mempool{false};
    std::vector<COutPoint> outpoints;
};

struct RESTCoin {
    uint32_t height;
    CTxOut output;
};

struct CoinsFound {
    std::vector<bool> found; // one for each outpoint
    // Shorter than found when something is missing: with flags 1, 0, 1 there are two coins, and
    // the second belongs to the third outpoint.
    std::vector<RESTCoin> coins;
    int32_t chain_height{0};
    uint256 tip_hash;
};

// Used by ReadBody before it allocates, and by the handler for lists that came from the path.
bool RefuseTooMany(HTTPRequest& request, uint64_t count)
{
    return RESTError(request, 400,
                     tinyformat::formatString("Error: max outpoints exceeded (max: %d, tried: %d)",
                                              REST_MAX_OUTPOINTS, count));
}

// "TXID-INDEX"
std::optional<COutPoint> ParseOutpoint(const std::string& text)
{
    const std::vector<std::string> parts = SplitText(text, '-');
    // A text without a dash, or with two of them, is refused; "TXID--1" splits into three parts,
    // so a negative index fails here.
    if (parts.size() != 2) return std::nullopt;
    const std::optional<uint256> txid = ParseUint256Hex(parts[0]);
    const std::optional<uint32_t> index = ParseIntegral<uint32_t>(parts[1]);
    if (!txid || !index) return std::nullopt;
    return COutPoint{*txid, *index};
}

// These two give nothing after refusing the request.

std::optional<OutpointQuery> ReadPath(HTTPRequest& request, std::span<const std::string> pieces)
{
    OutpointQuery query;
    // Needs at least one piece, which ReadQuery ensures. The word counts in first place only;
    // further on it is parsed as an outpoint and fails.
    query.check_mempool = pieces.front() == "checkmempool";
    if (query.check_mempool) pieces = pieces.subspan(1);
    for (const std::string& piece : pieces) {
        const std::optional<COutPoint> outpoint = ParseOutpoint(piece);
        if (!outpoint) {
            RESTError(request, 400, "Parse error");
            return std::nullopt;
        }
        // Duplicates are kept, and each gets its own flag and coin in the reply.
        query.outpoints.push_back(*outpoint);
    }
    // A path with nothing after "checkmempool" ends up here with no outpoints and is refused.
    if (!query.outpoints.empty()) return query;
    RESTError(request, 400, "Error: empty request");
    return std::nullopt;
}

std::optional<OutpointQuery> ReadBody(HTTPRequest& request, std::span<const unsigned char> body)
{
    OutpointQuery query;
    // No bytes give a query without outpoints, not a refusal, so the reply then carries the tip
    // and an empty list.
    if (body.empty()) return query;
    query.check_mempool = true;
    try {
        SpanReader reader{body};
        // With the range check off, an oversized count is returned and judged by the limits below.
        const uint64_t count = ReadCompactSize(reader, /*range_check=*/false);
        // Whoever claims many must at least have sent them.
        if (count > MAX_OUTPOINT_COUNT || count * OUTPOINT_SIZE > reader.size()) {
            throw std::ios_base::failure{"not that many outpoints"};
        }
        // Has to precede the resize, so that the count sent by the client cannot decide how much
        // is allocated.
        if (count > REST_MAX_OUTPOINTS) {
            RefuseTooMany(request, count);
            return std::nullopt;
        }
        query.outpoints.resize(count);
        for (COutPoint& outpoint : query.outpoints) reader >> outpoint;
        return query;
    } catch (const std::ios_base::failure&) {
        RESTError(request, 400, "Parse error");
        return std::nullopt;
    }
}

std::optional<OutpointQuery> ReadQuery(HTTPRequest& request, const std::string& param, RESTDataFormat format)
{
    // Drops the leading slash: "/checkmempool/TXID-0" becomes "checkmempool" and "TXID-0", and a
    // bare "/" gives no pieces.
    const std::vector<std::string> pieces =
        param.size() > 1 ? SplitText(param.substr(1), '/') : std::vector<std::string>{};
    const std::string body = request.TakeBody();
    if (body.empty() && pieces.empty()) {
        RESTError(request, 400, "Error: empty request");
        return std::nullopt;
    }
    std::optional<OutpointQuery> query;
    // An empty result means ReadPath has already replied. Without pieces the query stays empty,
    // which later marks that the body must supply the outpoints.
    if (!pieces.empty() && !(query = ReadPath(request, pieces))) return std::nullopt;

    if (format == RESTDataFormat::Undefined) {
        RESTUnknownFormat(request);
        return std::nullopt;
    }
    // JSON takes its outpoints from the path; a body sent along is not looked at.
    if (format == RESTDataFormat::Json) {
        if (!query) RESTError(request, 400, "Error: empty request");
        return query;
    }
    // A text that is not hexadecimal stands for no bytes.
    const std::vector<unsigned char> bytes = format == RESTDataFormat::Hex
                                                 ? ParseHexBytes(body)
                                                 : std::vector<unsigned char>{body.begin(), body.end()};
    if (!query) return ReadBody(request, bytes);
    if (bytes.empty()) return query;
    RESTError(request, 400, "Combination of URI scheme inputs and raw post data is not allowed");
    return std::nullopt;
}

// Under cs_main, and the mempool's lock when there is a mempool.
CoinsFound RESTProcessOutpoints(const std::vector<COutPoint>& outpoints, const CCoinsView& view,
                                const CTxMemPool* mempool, const CBlockIndexChain& chain)
{
    CoinsFound result;
    for (const COutPoint& outpoint : outpoints) {
        std::optional<UnspentCoin> coin;
        // An output spent by a mempool transaction counts as not found although the chain still
        // holds it. Without a mempool the view alone decides.
        if (!mempool || !mempool->IsOutpointSpent(outpoint)) coin = view.LookupCoin(outpoint);
        result.found.push_back(coin.has_value());
        if (coin) result.coins.push_back({coin->nHeight, std::move(coin->out)});
    }
    result.chain_height = chain.Height();
    // The chain must have at least one block, since its tip is dereferenced.
    result.tip_hash = chain.Tip()->GetBlockHash();
    return result;
}

CoinsFound FindCoins(ChainstateManager& chainman, const CTxMemPool* mempool,
                     const std::vector<COutPoint>& outpoints)
{
    // cs_main is taken before the mempool's lock; code that needs both must keep this order to
    // avoid a deadlock.
    const UniqueLock lock{cs_main};
    CCoinsViewCache& tip = chainman.GetActiveChainstate().CoinsTip();
    if (!mempool) return RESTProcessOutpoints(outpoints, tip, nullptr, chainman.ActiveChain());
    const UniqueLock mempool_lock{mempool->cs_mempool};
    // The combined view also finds outputs created by mempool transactions. It is a temporary that
    // lasts until the call returns, and the result keeps no reference to it.
    return RESTProcessOutpoints(outpoints, CCoinsViewMemPool{&tip, *mempool}, mempool,
                                chainman.ActiveChain());
}

void RESTSerializeCoins(ByteVectorWriter& writer, const std::vector<RESTCoin>& coins)
{
    constexpr uint32_t VERSION = 0;
    WriteCompactSize(writer, coins.size());
    for (const RESTCoin& coin : coins) writer << VERSION << coin.height << coin.output;
}

std::vector<unsigned char> ToBytes(const CoinsFound& result)
{
    std::vector<unsigned char> bitmap((result.found.size() + 7) / 8);
    // Flags fill each byte from the lowest bit: outpoint 9 is bit 1 of byte 1, and flags 1, 0, 1
    // make the byte 5. Nine outpoints need (9 + 7) / 8 = 2 bytes.
    for (size_t i = 0; i < result.found.size(); ++i) bitmap[i / 8] |= result.found[i] << i % 8;

    std::vector<unsigned char> bytes;
    ByteVectorWriter writer{bytes, 0};
    writer << result.chain_height << result.tip_hash << bitmap;
    RESTSerializeCoins(writer, result.coins);
    return bytes;
}

UniValue ToJson(const CoinsFound& result)
{
    std::string bitmap;
    // One character per outpoint in request order, so flags 1, 0, 1 read "101" here.
    for (const bool is_found : result.found) bitmap += is_found ? '1' : '0';
    UniValue coins = UniValue::Array();
    for (const RESTCoin& coin : result.coins) {
        UniValue script = UniValue::Object();
        ScriptPubKeyToJson(coin.output.scriptPubKey, script, /*include_hex=*/true, /*include_address=*/true);
        UniValue entry = UniValue::Object();
        entry.Add("height", coin.height);
        entry.Add("value", AmountToUniv(coin.output.nValue));
        entry.Add("scriptPubKey", std::move(script));
        coins.Append(std::move(entry));
    }
    UniValue object = UniValue::Object();
    object.Add("chainHeight", result.chain_height);
    object.Add("chaintipHash", result.tip_hash.GetHex());
    object.Add("bitmap", std::move(bitmap));
    object.Add("utxos", std::move(coins));
    return object;
}

} // namespace

bool RESTHandleGetUtxos(const std::any& context, HTTPRequest& request, const std::string& remainder)
{
    std::string param;
    const RESTDataFormat format = ParseRESTDataFormat(param, remainder);
    const std::optional<OutpointQuery> query = ReadQuery(request, param, format);
    if (!query) return false;
    if (query->outpoints.size() > REST_MAX_OUTPOINTS) return RefuseTooMany(request, query->outpoints.size());

    ChainstateManager* const chainman = GetChainman(context, request);
    if (!chainman) return false;
    const CTxMemPool* mempool = nullptr;
    // The mempool is fetched only when asked for, so a query about the chain alone does not depend
    // on there being one.
    if (query->check_mempool && !(mempool = GetMempool(context, request))) return false;
    const CoinsFound result = FindCoins(*chainman, mempool, query->outpoints);

    if (format == RESTDataFormat::Json) return RESTReplyJson(request, ToJson(result));
    std::vector<unsigned char> bytes = ToBytes(result);
    // ReadQuery has refused an undefined format, so what is not Hex here is Binary.
    return format == RESTDataFormat::Hex ? RESTReplyHex(request, bytes)
                                         : RESTReplyBinary(request, std::move(bytes));
}

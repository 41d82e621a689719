/*
 * Turns a vault payment package into indented JSON text and back. Writing builds the tree from the
 * package without checking it. Reading starts in ParseVaultPaymentFile, which hands the parsed
 * root to ReadPackage and so to one reader for each section. A reader that meets a bad value
 * throws through Refuse, and ParseVaultPaymentFile turns the throw into a failed Outcome. The
 * vault must be read before the approvals, since each approval is checked against the vault's
 * signer programs.
 */
#include "wallet/spend/vault_payment_file.h"

#include "address/address_text.h"
#include "codec/json_encoding.h"
#include "consensus/p2qr_multisig.h"
#include "crypto/mldsa87.h"
#include "script/p2qr_scripts.h"
#include "serialize/streams.h"
#include "util/hex.h"
#include "json/univalue.h"

#include <algorithm>
#include <initializer_list>
#include <stdexcept>
#include <variant>

namespace wallet {

namespace {

// Written into each file and compared for equality on reading, so a changed text would turn away
// the files written before.
constexpr std::string_view FORMAT{"quorvane-vault-tx"};
constexpr int VERSION = 2;

// Ends the reading; the text goes behind "invalid Quorvane vault payment file".
[[noreturn]] void Refuse(const std::string& reason) { throw std::runtime_error{reason}; }

// Digits are tested before the parsing, so that a bad text ends with the caller's reason rather
// than as shorter bytes.
std::vector<unsigned char> ReadHex(const UniValue& value, const char* reason)
{
    if (!IsHexString(value.get_str())) Refuse(reason);
    return ParseHexBytes(value.get_str());
}

// Two reasons keep bad digits apart from a wrong length: 64 digits give the 32 bytes wanted, while
// 62 good digits give 31 bytes and end with `wrong_size`.
uint256 ReadProgram(const UniValue& value, const char* no_hex, const char* wrong_size)
{
    const std::vector<unsigned char> bytes = ReadHex(value, no_hex);
    if (bytes.size() != uint256::size()) Refuse(wrong_size);
    return uint256{bytes};
}

// The parsed destination is a variant, and std::get_if gives null for any kind but P2QR. An
// address that is valid but of another kind is therefore refused with the same reason as other
// text that yields no P2QR destination.
uint256 ReadP2QRAddress(const UniValue& value, const char* reason)
{
    const TxDestination destination = ParseAddress(value.get_str());
    const auto* p2qr = std::get_if<QuorvaneP2QRDestination>(&destination);
    if (!p2qr) Refuse(reason);
    return p2qr->program;
}

// Refuse does not return, so the pointer is never null where it is followed. The result refers to
// the member inside `object`, which must live as long as the result is used.
const UniValue& RequireMember(const UniValue& object, std::string_view name, const char* reason)
{
    const UniValue* member = object.Find(name);
    if (!member) Refuse(reason);
    return *member;
}

const std::vector<UniValue>& RequireArray(const UniValue& value, const char* reason)
{
    if (!value.IsArray()) Refuse(reason);
    return value.get_array();
}

// Run first by the readers of inputs and approvals, so that they can then index with value["name"]
// and know that the member is there. It looks at presence only; the kind of each value is left to
// the getters.
void RequireMembers(const UniValue& value, std::initializer_list<std::string_view> names,
                    const char* no_object, const char* missing)
{
    if (!value.IsObject()) Refuse(no_object);
    for (const std::string_view name : names) RequireMember(value, name, missing);
}

// With both lists present, signer_programs alone counts and signer_addresses is not looked at. The
// addresses serve files that carry no programs. The order of the list matters, because an
// approval's signer_index is a position in it.
std::vector<uint256> ReadSigners(const UniValue& vault)
{
    std::vector<uint256> signers;
    if (const UniValue* programs = vault.Find("signer_programs")) {
        for (const UniValue& program : RequireArray(*programs, "signer_programs is not an array")) {
            signers.push_back(
                ReadProgram(program, "invalid signer program hex", "signer program must be 32 bytes"));
        }
        return signers;
    }
    const UniValue& addresses = RequireMember(vault, "signer_addresses", "missing signer_programs array");
    for (const UniValue& address : RequireArray(addresses, "signer_addresses is not an array")) {
        signers.push_back(ReadP2QRAddress(address, "signer address is not P2QR"));
    }
    return signers;
}

// Takes the parts from the file, then checks that they fit together: first the count and the
// signers as a policy, then the program that follows from them.
VaultDescription ReadVault(const UniValue& value)
{
    if (!value.IsObject()) Refuse("missing vault object");
    VaultDescription vault;
    if (const UniValue* label = value.Find("label")) vault.label = label->get_str();
    vault.address_program = ReadP2QRAddress(RequireMember(value, "address", "missing vault address"),
                                            "vault address is not P2QR");
    vault.program = ReadProgram(RequireMember(value, "program", "invalid vault program"),
                                "invalid vault program", "vault program must be 32 bytes");
    // Read as 32 signed bits and checked as size_t before it is narrowed. A count of 65538 is thus
    // judged as 65538, where 16 bits would have made it 2, and -1 is judged as a huge count.
    const auto required = RequireMember(value, "required", "missing required approvals").get_int<int32_t>();
    vault.signer_programs = ReadSigners(value);

    std::string error;
    // In full width, so that no count wraps around to a sound one.
    if (!ValidateP2QRMultisigPolicy(static_cast<size_t>(required), vault.signer_programs, &error)) {
        Refuse("invalid signer address policy: " + error);
    }
    // Narrowing to 16 bits relies on the policy check above to turn away larger counts.
    vault.required = static_cast<uint16_t>(required);
    // The file states the program and also what it is made from. Computing it again catches a file
    // in which the count or a signer was changed but the program was not.
    if (ComputeP2QRSignerPolicyProgram(vault.required, vault.signer_programs) != vault.program) {
        Refuse("vault program does not match signer address policy");
    }
    return vault;
}

CMutableTransaction ReadTransaction(const UniValue& value)
{
    const UniValue& hex = RequireMember(value, "unsigned_hex", "missing transaction hex");
    // Stands outside the try block, so that bad hex keeps its own reason and is not reported as a
    // failed decoding.
    DataStream stream{ReadHex(hex, "invalid transaction hex")};
    CMutableTransaction transaction;
    try {
        stream >> WithParams(WITH_WITNESS, transaction);
    } catch (const std::exception& error) {
        Refuse(std::string{"transaction decode failed: "} + error.what());
    }
    return transaction;
}

VaultInput ReadInput(const UniValue& value)
{
    RequireMembers(value, {"txid", "vout", "amount", "scriptPubKey"}, "input is not an object",
                   "input is missing required fields");
    // WriteVaultPaymentFile prints the id with GetHex, so it is read back by the matching parser
    // and not as plain bytes like the programs.
    const auto txid = ParseUint256Hex(value["txid"].get_str());
    if (!txid) Refuse("invalid input txid");
    const COutPoint outpoint{*txid, value["vout"].get_int<uint32_t>()};
    const auto amount = value["amount"].get_int<int64_t>();
    const auto script = ReadHex(value["scriptPubKey"], "invalid input scriptPubKey hex");
    return {outpoint, amount, CScript{script.begin(), script.end()}};
}

// Cheap checks come first: both sizes, then the index, and last the hash of the key. Of the
// signature only the length is checked here.
VaultApproval ReadApproval(const UniValue& value, const std::vector<uint256>& signer_programs)
{
    RequireMembers(value, {"input", "signer_index", "pubkey", "signature"}, "approval is not an object",
                   "approval is missing required fields");
    VaultApproval approval;
    approval.pubkey = ReadHex(value["pubkey"], "invalid approval pubkey hex");
    if (approval.pubkey.size() != MLDSA87_PUBLIC_KEY_SIZE) Refuse("approval pubkey has invalid size");
    approval.signature = ReadHex(value["signature"], "invalid approval signature hex");
    if (approval.signature.size() != MLDSA87_SIGNATURE_SIZE) Refuse("approval signature has invalid size");

    approval.input = value["input"].get_int<int32_t>();
    const auto signer_index = value["signer_index"].get_int<int32_t>();
    // Must come before the lookup below, which has no bounds check of its own. With three signers,
    // 0, 1 and 2 pass and 3 is refused.
    if (signer_index < 0 || static_cast<size_t>(signer_index) >= signer_programs.size()) {
        Refuse("approval signer index is out of range");
    }
    approval.signer_index = static_cast<uint16_t>(signer_index);
    // Ties the key to the place it claims: a signer's key filed under another signer's index does
    // not match the program there.
    if (ComputeP2QRProgram(approval.pubkey) != signer_programs[signer_index]) {
        Refuse("approval pubkey does not match signer address");
    }
    return approval;
}

VaultPaymentPackage ReadPackage(const UniValue& root)
{
    VaultPaymentPackage package;
    package.vault = ReadVault(root["vault"]);
    package.transaction = ReadTransaction(root["transaction"]);
    for (const UniValue& input : RequireArray(root["inputs"], "missing inputs array")) {
        package.inputs.push_back(ReadInput(input));
    }
    // Approvals are optional. A value that is no array counts as none, unlike the inputs, which
    // must be an array.
    if (const UniValue& approvals = root["approvals"]; approvals.IsArray()) {
        for (const UniValue& approval : approvals.get_array()) {
            package.approvals.push_back(ReadApproval(approval, package.vault.signer_programs));
        }
    }
    // Taken from the file as stated, not worked out from the approvals. Without the member the
    // package keeps its default.
    if (const UniValue* complete = root["status"].Find("complete")) package.complete = complete->get_bool();
    return package;
}

std::string P2QRAddress(const uint256& program)
{
    return DestinationToAddress(QuorvaneP2QRDestination{program});
}

// Both signer lists are filled in one loop, so position n names the same signer in each. `total`
// and the addresses are extra for ReadVault, which takes the signers from signer_programs when it
// is there.
UniValue VaultToJson(const VaultDescription& vault)
{
    UniValue programs = UniValue::Array();
    UniValue addresses = UniValue::Array();
    for (const uint256& signer : vault.signer_programs) {
        programs.Append(BytesToHex(signer));
        addresses.Append(P2QRAddress(signer));
    }
    UniValue value = UniValue::Object();
    value.Add("label", vault.label);
    value.Add("address", P2QRAddress(vault.address_program));
    value.Add("program", BytesToHex(vault.program));
    value.Add("required", vault.required);
    value.Add("total", vault.signer_programs.size());
    value.Add("signer_programs", std::move(programs));
    value.Add("signer_addresses", std::move(addresses));
    return value;
}

// The names must stay those that ReadInput requires.
UniValue InputToJson(const VaultInput& input)
{
    UniValue value = UniValue::Object();
    value.Add("txid", input.outpoint.hash.GetHex());
    value.Add("vout", input.outpoint.n);
    value.Add("amount", input.amount);
    value.Add("scriptPubKey", BytesToHex(input.script_pub_key));
    return value;
}

// The names must stay those that ReadApproval requires.
UniValue ApprovalToJson(const VaultApproval& approval)
{
    UniValue value = UniValue::Object();
    value.Add("input", approval.input);
    value.Add("signer_index", approval.signer_index);
    value.Add("pubkey", BytesToHex(approval.pubkey));
    value.Add("signature", BytesToHex(approval.signature));
    return value;
}

// An empty vector gives an empty array, not a missing member. ReadPackage needs that for the
// inputs, which it refuses when they are no array.
template <typename T>
UniValue ListToJson(const std::vector<T>& elements, UniValue (*to_json)(const T&))
{
    UniValue list = UniValue::Array();
    for (const T& element : elements) list.Append(to_json(element));
    return list;
}

} // namespace

std::string WriteVaultPaymentFile(const VaultPaymentPackage& package)
{
    UniValue transaction = UniValue::Object();
    transaction.Add("unsigned_hex", TransactionToHex(CTransaction{package.transaction}));
    UniValue status = UniValue::Object();
    // Repeats the vault's count beside the status; ReadVault takes the count from the vault
    // section.
    status.Add("approvals_required", package.vault.required);
    status.Add("complete", package.complete);

    UniValue root = UniValue::Object();
    root.Add("format", FORMAT);
    root.Add("version", VERSION);
    root.Add("vault", VaultToJson(package.vault));
    root.Add("transaction", std::move(transaction));
    root.Add("inputs", ListToJson(package.inputs, InputToJson));
    root.Add("approvals", ListToJson(package.approvals, ApprovalToJson));
    root.Add("status", std::move(status));
    return root.Write(2);
}

util::Outcome<VaultPaymentPackage> ParseVaultPaymentFile(std::string_view text)
{
    static const std::string FAILURE = "invalid Quorvane vault payment file";
    const auto root = UniValue::Parse(text);
    if (!root) return UntranslatedString(FAILURE + ": JSON parse failed");
    if (!root->IsObject()) return UntranslatedString(FAILURE + ": root is not an object");
    // Compares whole values, so a format that is a number or an object is merely unequal and needs
    // no check of its kind first.
    if ((*root)["format"] != UniValue{FORMAT}) return UntranslatedString(FAILURE + " format");
    // The readers must fail with std::runtime_error or a type derived from it, since nothing else
    // becomes an Outcome here.
    try {
        return ReadPackage(*root);
    } catch (const std::runtime_error& error) {
        return UntranslatedString(FAILURE + ": " + error.what());
    }
}

} // namespace wallet

#include "wallet/legacy_descriptors.h"

#include "address/address_text.h"
#include "script/descriptor/descriptor.h"
#include "script/templates.h"
#include "util/hex.h"
#include "wallet/keys/legacy_key_manager.h"

#include <algorithm>
#include <string>
#include <utility>

namespace wallet {

namespace {

// Raised for a private key that does not decrypt, which ends the whole description.
struct DamagedKey {
    CPubKey pubkey;
};

class LegacyDescriber
{
public:
    LegacyDescriber(const LegacyDataSPKM& legacy,
                    const std::function<bool(const CScript& script)>& is_owned_otherwise)
        : m_legacy{legacy}, m_undescribed{legacy.ScriptPubKeySet()}
    {
        std::erase_if(m_undescribed, is_owned_otherwise);
    }

    MigrationData Describe()
    {
        if (!m_legacy.ActiveChain().seed_id.IsNull()) m_data.master_key = AddChain(m_legacy.ActiveChain());
        for (const HDChain& chain : m_legacy.InactiveChains()) AddChain(chain);
        for (const auto& [id, key] : m_legacy.PlainKeys()) AddSingleKey(id, key.ComputePubKey());
        for (const auto& [id, entry] : m_legacy.EncryptedKeys()) AddSingleKey(id, entry.first);
        for (const CScript& script : std::vector<CScript>{m_undescribed.begin(), m_undescribed.end()}) {
            AddScript(script);
        }
        for (const ScriptId& id : m_legacy.ListScriptIds()) AddSharedMultisig(id);
        return std::move(m_data);
    }

private:
    // A chain whose seed is lost leaves its keys to be described one by one.
    std::optional<ExtKey> AddChain(const HDChain& chain)
    {
        if (!m_legacy.HasKey(chain.seed_id)) return std::nullopt;
        ExtKey master;
        master.InitFromSeed(PrivateKey(chain.seed_id));
        const auto add_branch = [&](const char* branch, uint32_t key_count) {
            // A damaged count leaves the keys to be described one by one, too.
            if (key_count == 0 || key_count > MAX_DESCRIPTOR_POSITIONS) return;
            Add(m_data.spendable,
                "combo(" + ExtPubKeyToString(master.ToExtPubKey()) + "/0h/" + branch + "/*h)",
                {.private_keys = {master.key},
                 .creation_time = KeyTime(chain.seed_id),
                 .key_count = key_count});
        };
        add_branch("0h", chain.external_counter);
        if (chain.version >= HDChain::SPLIT) add_branch("1h", chain.internal_counter);
        return master;
    }

    void AddSingleKey(const CKeyID& id, const CPubKey& pubkey)
    {
        if (!m_undescribed.contains(ScriptForDestination(PKHash{pubkey}))) return;
        std::string origin_text;
        if (KeyOrigin origin; m_legacy.LookupKeyOrigin(id, origin)) {
            origin_text = "[" + BytesToHex(origin.fingerprint) +
                          FormatKeyPathSteps(origin.path, /*apostrophe=*/false) + "]";
        }
        Add(m_data.spendable, "combo(" + origin_text + BytesToHex(pubkey) + ")",
            {.private_keys = {PrivateKey(id)}, .creation_time = KeyTime(id)});
    }

    void AddScript(const CScript& script)
    {
        const auto descriptor = DescriptorFromScript(script, m_legacy);
        Details details{.creation_time = ScriptTime(script)};
        const bool spendable = m_legacy.IsMine(script) == ISMINE_SPENDABLE;
        if (spendable) {
            for (const CKeyID& id : KeyIdsInScript(script, m_legacy)) {
                details.private_keys.push_back(PrivateKey(id));
            }
        }
        auto& list = spendable ? m_data.spendable : m_data.watched;
        // Some scripts hold keys that no descriptor can.
        if (!Add(list, descriptor->PublicText(), details)) {
            Add(list, "raw(" + BytesToHex(script) + ")", details);
        }
    }

    // With keys of other people. The wallet knows how to spend from it, but does not count its coins.
    void AddSharedMultisig(const ScriptId& id)
    {
        CScript script;
        if (!m_legacy.LookupScript(id, script) ||
            MatchScriptTemplate(script) != ScriptTemplateType::MULTISIG) {
            return;
        }
        const CScript p2sh = ScriptForDestination(ScriptHash{script});
        if (m_legacy.IsMine(p2sh) == ISMINE_SPENDABLE) return;
        const std::string text = DescriptorFromScript(p2sh, m_legacy)->PublicText();
        if (!text.starts_with("sh(multi(")) return;
        const std::string multisig = text.substr(3, text.rfind(')') - 3);

        const CScript p2wsh = ScriptForDestination(WitnessV0ScriptHash{script});
        const std::pair<CScript, std::string> forms[]{
            {p2sh, "sh(" + multisig + ")"},
            {p2wsh, "wsh(" + multisig + ")"},
            {ScriptForDestination(ScriptHash{p2wsh}), "sh(wsh(" + multisig + "))"}};
        for (const auto& [output_script, form] : forms) {
            if (m_legacy.IsMine(output_script) != ISMINE_NO) continue;
            Add(m_data.solvable, form, {.creation_time = ScriptTime(script)});
        }
    }

    struct Details {
        std::vector<CKey> private_keys{};
        int64_t creation_time{0};
        uint32_t key_count{0}; // of a chain
    };

    // False when the text is no descriptor.
    bool Add(std::vector<MigratedDescriptor>& list, const std::string& text, const Details& details)
    {
        FlatSigningProvider keys;
        std::string error;
        auto parsed = ParseDescriptorString(text, keys, error);
        if (parsed.size() != 1) return false;
        for (const CKey& key : details.private_keys) keys.key_map[key.ComputePubKey().ComputeKeyId()] = key;
        WalletDescriptor descriptor{std::move(parsed.front()), details.creation_time, 0,
                                    static_cast<int32_t>(details.key_count), 0};
        for (uint32_t index = 0; index < std::max(details.key_count, 1U); ++index) {
            std::vector<CScript> scripts;
            FlatSigningProvider found;
            DescriptorXpubCache passed;
            descriptor.descriptor->ExpandAt(static_cast<int>(index), keys, scripts, found, &passed);
            descriptor.cache.MergeAndDiff(passed);
            for (const CScript& script : scripts) m_undescribed.erase(script);
        }
        list.push_back({std::move(descriptor), details.private_keys});
        return true;
    }

    CKey PrivateKey(const CKeyID& id) const
    {
        CKey key;
        if (m_legacy.GetKey(id, key)) return key;
        DamagedKey damaged;
        m_legacy.LookupPubKey(id, damaged.pubkey);
        throw damaged;
    }
    int64_t KeyTime(const CKeyID& id) const { return TimeIn(m_legacy.KeyMetadataMap(), id); }
    int64_t ScriptTime(const CScript& script) const
    {
        return TimeIn(m_legacy.ScriptMetadataMap(), ScriptId{script});
    }
    static int64_t TimeIn(const auto& metadata, const auto& id)
    {
        const auto entry = metadata.find(id);
        return entry == metadata.end() ? 0 : entry->second.create_time;
    }

    const LegacyDataSPKM& m_legacy;
    ScriptSet m_undescribed;
    MigrationData m_data;
};

} // namespace

util::Outcome<MigrationData>
GetDescriptorsForLegacy(const LegacyDataSPKM& legacy,
                        const std::function<bool(const CScript& script)>& is_owned_otherwise)
try {
    const UniqueLock lock{legacy.StoreMutex()};
    return LegacyDescriber{legacy, is_owned_otherwise}.Describe();
} catch (const DamagedKey& damaged) {
    return UntranslatedString(tinyformat::formatString("Error: The private key of %s is damaged. Import it "
                                                       "from a backup, or send the wallet's coins to a new "
                                                       "wallet instead.",
                                                       BytesToHex(damaged.pubkey)));
}

} // namespace wallet

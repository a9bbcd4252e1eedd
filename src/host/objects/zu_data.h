#pragma once

#include "host/objects/bencoding.h"
#include "interfaces/host/zu_data.h"
#include "plugin_support/com/unknown_base.h"

namespace pindrel {

// A record, whose name is its member "name". Its lock is not held while it calls another record, so records
// can be copied onto and into themselves, and onto each other from two threads.
class CZuData final : public plugin_support::counted<plugin_support::CUnknownMultiThread, IZuData> {
public:
    explicit CZuData(std::string name = {});
    explicit CZuData(bencoding::var value) : counted("CZuData"), value_(std::move(value)) {}

    HRESULT SetName(tagSTRING name) override;
    HRESULT GetName(IStringSetter* name) override;
    HRESULT SetInt64(tagSTRING member, std::int64_t value) override;
    HRESULT GetInt64(tagSTRING member, std::int64_t* value) override;
    HRESULT SetString(tagSTRING member, tagSTRING value) override;
    HRESULT GetString(tagSTRING member, IStringSetter* value) override;
    HRESULT SetData(tagSTRING member, IZuData* source) override;
    HRESULT GetData(tagSTRING member, IZuData** copy) override;
    HRESULT Encode(IStringSetter* bencode) override;
    HRESULT Decode(tagSTRING bencode) override;
    HRESULT CopyTo(IZuData* target) override;
    HRESULT Clear() override;

private:
    template <class Action>
    HRESULT locked(Action&& action);
    template <class T, class Value>
    HRESULT set(tagSTRING member, Value&& value);
    template <class T, class Deliver>
    HRESULT get(tagSTRING member, const void* out, Deliver&& deliver);

    bencoding::var value_;
};

} // namespace pindrel

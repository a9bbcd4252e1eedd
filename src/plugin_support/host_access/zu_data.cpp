#include "plugin_support/host_access/zu_data.h"

#include "plugin_support/com/module.h"
#include "plugin_support/com/plugin_object.h"
#include "plugin_support/com/string_ex.h"
#include "plugin_support/com/string_setter.h"

namespace plugin_support {
namespace {

com_ptr<IZuData> create_record() {
    com_ptr<IZuData> record;
    if (module_host) module_host->CreateObject(CLSID_ZuData, IZuData::iid, record.out_void());
    return record;
}

com_ptr<IZuData> share_or_copy(IZuData& source) {
    if (get_interface_module_name(&source) == "Pindrel.dll") return &source;
    const com_ptr<IZuData> copy = create_record();
    return copy && succeeded(source.CopyTo(copy.get())) ? copy : nullptr;
}

} // namespace

zu_data::zu_data() : record_(create_record()) {}

zu_data::zu_data(IZuData* source) : record_(source ? share_or_copy(*source) : nullptr) {}

void zu_data::set_name(std::string_view name) {
    if (record_) record_->SetName(STRING_EX(name));
}

// A record reads the names of its values up to a NUL, hence the copies.
void zu_data::set_value(std::string_view name, std::int64_t value) {
    if (record_) record_->SetInt64(STRING_EX(std::string(name)), value);
}

void zu_data::set_string(std::string_view name, std::string_view value) {
    if (record_) record_->SetString(STRING_EX(std::string(name)), STRING_EX(value));
}

void zu_data::set_data(std::string_view name, const zu_data& value) {
    if (record_) record_->SetData(STRING_EX(std::string(name)), value.get());
}

void zu_data::clear() {
    if (record_) record_->Clear();
}

std::int64_t zu_data::get_value(std::string_view name, std::int64_t fallback) const {
    std::int64_t value = 0;
    return record_ && succeeded(record_->GetInt64(STRING_EX(std::string(name)), &value)) ? value : fallback;
}

std::string zu_data::name() const {
    std::string name;
    CStringSetter setter(&name);
    if (record_) record_->GetName(&setter);
    return name;
}

std::string zu_data::encode() const {
    std::string bencode;
    CStringSetter setter(&bencode);
    if (record_) record_->Encode(&setter);
    return bencode;
}

void zu_data::decode(std::string_view bencode) {
    if (record_) record_->Decode(STRING_EX(bencode));
}

} // namespace plugin_support

#include "host/user_limits.h"

#include "interfaces/com/com_ptr.h"
#include "interfaces/frame/speed_limit.h"
#include "interfaces/host/upload_speed_limit.h"
#include "plugin_support/com/string_ex.h"

namespace pindrel {
namespace {

constexpr const char* section = "env";

} // namespace

using plugin_support::STRING_EX;

void user_limit::store(ISetting& settings, std::uint32_t limit) const {
    settings.SetInt64(STRING_EX(section), STRING_EX(key), limit);
}

void user_limit::apply(IUnknown& limiter, std::uint32_t limit) const {
    const com_ptr<IUnknown> object(&limiter);
    if (const auto downloads = object.as<ISpeedLimit>()) downloads->SetLimit(limit);
    if (const auto uploads = object.as<IUploadSpeedLimit>()) uploads->SetLimit(1, limit);
}

void user_limit::apply_stored(ISetting& settings, IUnknown& limiter) const {
    std::int64_t limit = 0;
    if (succeeded(settings.GetInt64(STRING_EX(section), STRING_EX(key), &limit)))
        apply(limiter, static_cast<std::uint32_t>(limit));
}

} // namespace pindrel

#include "download/tasks/records/task_parameters.h"

#include "plugin_support/host_access/setting.h"

namespace ferrant {

using plugin_support::module_setting;

task_parameters::task_parameters(const plugin_support::url_record& origin_url,
                                 const plugin_support::url_record& referrer_url)
    : url(lock_, origin_url), referrer(lock_, referrer_url), url_text(lock_, origin_url.to_string()),
      dispatch_mode(0), requested_dispatch_mode(module_setting.get_int("dispatch", "mode", 0)),
      is_module_enabled{module_setting.get_bool("p2sp_task", "enable_p2p", true),
                        module_setting.get_bool("p2sp_task", "enable_bt", true),
                        module_setting.get_bool("p2sp_task", "enable_emule", true)},
      small_size_limit(
          static_cast<std::uint32_t>(module_setting.get_int("file_size", "reasonable_size", 256)) * 1024) {}

} // namespace ferrant

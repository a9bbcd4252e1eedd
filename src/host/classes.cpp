// The classes that the host library exports.
#include "host/download_lib.h"

std::span<const platform::class_entry> platform::library_classes() {
    static constexpr class_entry classes[] = {{CLSID_DownloadLib, create_object<pindrel::CDownloadLib>}};
    return classes;
}

#include "client/dialogs/transfers/transfer_texts.h"

#include "client/text/locale.h"

#include <algorithm>

namespace client {
namespace {

namespace text_id {
enum : std::uint32_t {
    downloading = 232,
    waiting_to_download = 233,
    uploading = 234,
    waiting_to_upload = 235,
    other = 236,
};
} // namespace text_id

struct size_unit {
    const char* name;
    std::uint64_t size;
    std::uint64_t least; // that is worded in this unit
};

constexpr size_unit units[] = {
    {" GB", 1ULL << 30, 1000ULL << 20},
    {" MB", 1ULL << 20, 1000ULL << 10},
    {" KB", 1ULL << 10, 1000},
    {" B", 1, 0},
};

const size_unit& unit_of(std::uint64_t bytes) {
    return *std::ranges::find_if(units, [bytes](const size_unit& unit) { return bytes >= unit.least; });
}

} // namespace

QString FormatTransferState(transfer_kind kind) {
    switch (kind) {
    case transfer_kind::downloading:
    case transfer_kind::downloaded: return LoadLocaleString(text_id::downloading);
    case transfer_kind::waiting_to_download: return LoadLocaleString(text_id::waiting_to_download);
    case transfer_kind::uploading:
    case transfer_kind::uploaded: return LoadLocaleString(text_id::uploading);
    case transfer_kind::waiting_to_upload: return LoadLocaleString(text_id::waiting_to_upload);
    }
    return LoadLocaleString(text_id::other);
}

QString FormatTransferSize(std::uint64_t bytes) {
    const size_unit& unit = unit_of(bytes);
    const bool has_decimal = unit.size >= 1ULL << 20;
    const auto number = static_cast<float>(static_cast<double>(bytes) / static_cast<double>(unit.size));
    return (has_decimal ? QString::number(number, 'f', 1) : QString::number(bytes / unit.size)) + unit.name;
}

QString FormatTransferSpeed(std::uint64_t bytes_per_second) {
    const size_unit& unit = unit_of(bytes_per_second);
    return QString::number(bytes_per_second / unit.size) + unit.name + "/s";
}

int transfer_percent(std::uint64_t done, std::uint64_t size) {
    return size == 0 ? 0 : static_cast<int>(std::min<std::uint64_t>(done * 100 / size, 100));
}

QString FormatTransferPercent(std::uint64_t done, std::uint64_t size) {
    return QString::number(transfer_percent(done, size)) + '%';
}

} // namespace client

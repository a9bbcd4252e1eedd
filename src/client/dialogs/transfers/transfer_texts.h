// Words the figures of a transfer.
#pragma once

#include "interfaces/sync/transfer_item.h"

#include <QString>

namespace client {

QString FormatTransferState(transfer_kind kind);

// Returns a size such as "999 KB" or "1.0 MB". A unit begins at 1000 of the next smaller one.
QString FormatTransferSize(std::uint64_t bytes);
// Returns a speed, like a size but in whole units: "1 MB/s".
QString FormatTransferSpeed(std::uint64_t bytes_per_second);

// Returns the part that is done, from 0 to 100, rounded down.
int transfer_percent(std::uint64_t done, std::uint64_t size);
QString FormatTransferPercent(std::uint64_t done, std::uint64_t size);

} // namespace client

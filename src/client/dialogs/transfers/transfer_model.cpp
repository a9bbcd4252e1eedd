#include "client/dialogs/transfers/transfer_model.h"

#include "client/dialogs/transfers/transfer_texts.h"
#include "client/text/conversions.h"
#include "client/text/locale.h"
#include "platform/text/text.h"

namespace client {
namespace {

namespace text_id {
enum : std::uint32_t { titles = 227, finishing = 237 }; // a title for each column
} // namespace text_id

// Returns the place of a state among the others; what moves now has the highest.
int rank(transfer_kind kind) {
    switch (kind) {
    case transfer_kind::uploading:
    case transfer_kind::uploaded: return 4;
    case transfer_kind::downloading:
    case transfer_kind::downloaded: return 3;
    case transfer_kind::waiting_to_upload: return 2;
    case transfer_kind::waiting_to_download: return 1;
    }
    return 0;
}

bool is_finishing(transfer_kind kind) {
    return kind == transfer_kind::uploaded || kind == transfer_kind::downloaded;
}

QVariant alignment(int column) {
    const bool is_number = column > transfer_model::name_column;
    return QVariant::fromValue(Qt::AlignVCenter | (is_number ? Qt::AlignRight : Qt::AlignLeft));
}

} // namespace

void transfer_model::update(const transfer_list& transfers) {
    int row = 0;
    const auto remove_row = [&] {
        beginRemoveRows({}, row, row);
        transfers_.erase(transfers_.begin() + row);
        endRemoveRows();
    };
    for (const auto& [path, item] : transfers) {
        while (row < rowCount() && transfers_[row].path < path) remove_row();
        const bool is_new = row == rowCount() || transfers_[row].path != path;
        transfer now{path, item.kind, item.size, item.done, item.speed, is_new};
        if (is_new) {
            beginInsertRows({}, row, row);
            transfers_.insert(transfers_.begin() + row, std::move(now));
            endInsertRows();
        } else if (transfers_[row] != now) {
            transfers_[row] = std::move(now);
            Q_EMIT dataChanged(index(row, 0), index(row, column_count - 1));
        }
        ++row;
    }
    while (row < rowCount()) remove_row();
}

int transfer_model::rowCount(const QModelIndex& parent) const {
    return parent.isValid() ? 0 : static_cast<int>(transfers_.size());
}

int transfer_model::columnCount(const QModelIndex& parent) const {
    return parent.isValid() ? 0 : column_count;
}

QVariant transfer_model::data(const QModelIndex& index, int role) const {
    const transfer& file = transfers_[index.row()];
    if (role == Qt::DisplayRole) return text(file, index.column());
    if (role == sort_role) return sort_value(file, index.column());
    if (role == Qt::TextAlignmentRole) return alignment(index.column());
    return {};
}

QVariant transfer_model::headerData(int section, Qt::Orientation orientation, int role) const {
    if (orientation != Qt::Horizontal) return {};
    if (role == Qt::DisplayRole) return LoadLocaleString(text_id::titles + section);
    if (role == Qt::TextAlignmentRole) return alignment(section);
    if (role == Qt::InitialSortOrderRole)
        return section == name_column ? Qt::AscendingOrder : Qt::DescendingOrder;
    return {};
}

QString transfer_model::text(const transfer& file, int column) {
    switch (column) {
    case state_column: return FormatTransferState(file.kind);
    case name_column: return shown_path(platform::to_utf8(file.path));
    case size_column: return FormatTransferSize(file.size);
    case progress_column: {
        const QString percent = FormatTransferPercent(file.done, file.size);
        if (file.is_new || !is_finishing(file.kind)) return percent;
        return percent + '(' + LoadLocaleString(text_id::finishing) + ')';
    }
    case speed_column: return FormatTransferSpeed(file.speed);
    }
    return {};
}

// By the figures, not by their rounded texts: "0 MB/s" is faster than "999 KB/s".
QVariant transfer_model::sort_value(const transfer& file, int column) {
    switch (column) {
    case state_column: return rank(file.kind);
    case size_column: return QVariant::fromValue<qulonglong>(file.size);
    case progress_column: return transfer_percent(file.done, file.size);
    case speed_column: return QVariant::fromValue<qulonglong>(file.speed);
    default: return text(file, column);
    }
}

} // namespace client

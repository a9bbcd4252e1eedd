#pragma once

#include "interfaces/sync/transfer_item.h"

#include <QAbstractTableModel>
#include <vector>

namespace client {

// The files that the engine is transferring, in a row each.
class transfer_model : public QAbstractTableModel {
    Q_OBJECT

public:
    enum column { state_column, name_column, size_column, progress_column, speed_column, column_count };
    // The value by which a row is sorted. Only names begin with the smallest.
    static constexpr int sort_role = Qt::UserRole;

    using QAbstractTableModel::QAbstractTableModel;

    // Takes over the engine's present list. Rows of files that are still in it stay the same rows.
    void update(const transfer_list& transfers);

    int rowCount(const QModelIndex& parent = {}) const override;
    int columnCount(const QModelIndex& parent = {}) const override;
    QVariant data(const QModelIndex& index, int role) const override;
    QVariant headerData(int section, Qt::Orientation orientation, int role) const override;

private:
    struct transfer {
        std::u16string path;
        transfer_kind kind;
        std::uint64_t size, done, speed;
        bool is_new; // was not in the list before the last update

        bool operator==(const transfer&) const = default;
    };

    static QString text(const transfer& file, int column);
    static QVariant sort_value(const transfer& file, int column);

    std::vector<transfer> transfers_; // sorted by path
};

} // namespace client

#pragma once

#include "client/dialogs/transfers/transfer_model.h"
#include "client/program.h"

#include <QDialog>
#include <QTimer>
#include <QTreeView>
#include <array>

namespace client {

// Lists the files that are being transferred, or wait for it. The window remembers its place.
class CFileTransDetailDlg : public QDialog {
    Q_OBJECT

public:
    explicit CFileTransDetailDlg(program& owner);
    ~CFileTransDetailDlg() override;

private:
    void showEvent(QShowEvent* event) override;
    void hideEvent(QHideEvent* event) override;
    void resizeEvent(QResizeEvent* event) override;

    void find_least_widths();
    void restore_place();
    void save_place() const;
    void refresh();

    program& program_;
    transfer_model transfers_;
    QTreeView* const list_;
    std::array<int, transfer_model::column_count> least_widths_{}; // in which all texts fit
    QTimer refresh_timer_;
};

} // namespace client

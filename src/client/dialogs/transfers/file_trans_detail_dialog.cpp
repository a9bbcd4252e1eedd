#include "client/dialogs/transfers/file_trans_detail_dialog.h"

#include "client/dialogs/common/dialog_tools.h"
#include "client/text/conversions.h"
#include "client/text/locale.h"
#include "platform/threads/clock.h"

#include <QGuiApplication>
#include <QHeaderView>
#include <QScreen>
#include <QScrollBar>
#include <QShortcut>
#include <QSortFilterProxyModel>
#include <QStyledItemDelegate>
#include <QVBoxLayout>
#include <algorithm>

namespace client {
namespace {

constexpr std::uint32_t title = 279;
constexpr int refresh_period = 2000;
constexpr QLatin1String maximized("maxshow"), minimized("minshow"); // in place of a stored position

// Leaves some room around the texts.
class row_delegate : public QStyledItemDelegate {
public:
    using QStyledItemDelegate::QStyledItemDelegate;

private:
    QSize sizeHint(const QStyleOptionViewItem& option, const QModelIndex& index) const override {
        return QStyledItemDelegate::sizeHint(option, index) + QSize(12, 6);
    }
};

// Returns transfers with the longest texts that the columns can show.
transfer_list longest_texts() {
    constexpr std::uint64_t bytes = 1'048'575'999; // "1000.0 MB"
    transfer_list transfers;
    for (std::uint32_t kind = 0; kind <= 6; ++kind)
        transfers[std::u16string(1, static_cast<char16_t>(u'a' + kind))] = {
            transfer_kind{kind}, {}, bytes, bytes, bytes};
    return transfers;
}

} // namespace

CFileTransDetailDlg::CFileTransDetailDlg(program& owner)
    : QDialog(nullptr, Qt::Window), program_(owner), list_(with_id(new QTreeView, 1029)) {
    setWindowTitle(LoadLocaleString(title));
    auto* const sorted = new QSortFilterProxyModel(this);
    sorted->setSourceModel(&transfers_);
    sorted->setSortRole(transfer_model::sort_role);
    list_->setModel(sorted);
    list_->setAccessibleName(windowTitle());
    list_->setItemDelegate(new row_delegate(list_));
    list_->setFrameShape(QFrame::NoFrame);
    list_->setRootIsDecorated(false);
    list_->setUniformRowHeights(true);
    list_->setAllColumnsShowFocus(true);
    list_->setSelectionMode(QTreeView::ExtendedSelection); // a single one moves on when its row is removed
    list_->setTextElideMode(Qt::ElideLeft);                // the file's name is at the end of its path
    list_->setSortingEnabled(true);
    list_->sortByColumn(transfer_model::state_column, Qt::DescendingOrder);
    list_->header()->setStretchLastSection(false);
    list_->header()->setSectionResizeMode(transfer_model::name_column, QHeaderView::Stretch);
    find_least_widths();

    auto* const layout = new QVBoxLayout(this);
    layout->setContentsMargins({});
    layout->addWidget(list_);
    for (const Qt::Key key : {Qt::Key_Return, Qt::Key_Enter})
        new QShortcut(key, this, this, &QDialog::accept);

    connect(&refresh_timer_, &QTimer::timeout, this, &CFileTransDetailDlg::refresh);
    restore_place();
}

CFileTransDetailDlg::~CFileTransDetailDlg() {
    save_place();
}

void CFileTransDetailDlg::find_least_widths() {
    for (int update = 0; update < 2; ++update)
        transfers_.update(longest_texts()); // new rows have shorter ones
    int sum = 0;
    for (int column = 0; column < transfer_model::column_count; ++column) {
        list_->resizeColumnToContents(column);
        least_widths_[column] = list_->columnWidth(column);
        if (column != transfer_model::name_column) sum += least_widths_[column];
    }
    transfers_.update({});
    constexpr int name_width = 420, height = 360;
    list_->setMinimumSize(sum + name_width, height);
}

void CFileTransDetailDlg::showEvent(QShowEvent* event) {
    QDialog::showEvent(event);
    refresh();
    refresh_timer_.start(platform::real_time(refresh_period));
}

void CFileTransDetailDlg::hideEvent(QHideEvent*) {
    refresh_timer_.stop();
}

// The name gets what the other columns leave.
void CFileTransDetailDlg::resizeEvent(QResizeEvent* event) {
    QDialog::resizeEvent(event);
    for (int column = 0; column < transfer_model::column_count; ++column)
        if (column != transfer_model::name_column)
            list_->setColumnWidth(column, std::max(width() * 4 / 27, least_widths_[column]));
}

void CFileTransDetailDlg::refresh() {
    IHalvesta2* const engine = program_.service.GetSyncEngine();
    const transfer_list* transfers = nullptr;
    if (!engine || engine->GetTransferList(&transfers) != S_OK || !transfers) return;
    QScrollBar* const scroll_bar = list_->verticalScrollBar();
    const int position = scroll_bar->value();
    transfers_.update(*transfers);
    scroll_bar->setValue(position);
}

void CFileTransDetailDlg::restore_place() {
    const QString place = to_qstring(program_.settings.FileTransDetailDlgPos);
    if (place == maximized) return setWindowState(Qt::WindowMaximized);
    const QStringList parts = place.split(',');
    if (parts.size() != 4) return;
    const QRect window(parts[0].toInt(), parts[1].toInt(), parts[2].toInt(), parts[3].toInt());
    const auto shows_window = [&](const QScreen* screen) {
        return screen->availableGeometry().intersects(window);
    };
    if (std::ranges::any_of(QGuiApplication::screens(), shows_window)) {
        resize(window.size());
        move(window.topLeft());
    } else {
        resize(window.size().boundedTo(screen()->availableSize())); // it was on another screen
    }
}

void CFileTransDetailDlg::save_place() const {
    const QString place = isMaximized() ? maximized
                          : isMinimized()
                              ? minimized
                              : QString("%1,%2,%3,%4").arg(x()).arg(y()).arg(width()).arg(height());
    program_.settings.FileTransDetailDlgPos = to_utf8(place);
    program_.settings.Save();
}

} // namespace client

#include "shell/properties/disk_page.h"

#include "interfaces/desktop/main_window.h"
#include "platform/debug_text.h"
#include "platform/ipc/window.h"
#include "shell/common/conversions.h"
#include "shell/common/user_profile.h"
#include "shell/common/virtual_disk.h"
#include "shell/properties/page_texts.h"
#include "shell/properties/pie_chart.h"

#include <QGridLayout>
#include <QLabel>
#include <QLineEdit>
#include <optional>

namespace pellory {
namespace {

// Names a control by its number, by which tests and tools find it.
template <class Control>
Control* with_id(Control* control, int id) {
    control->setObjectName(QString::number(id));
    return control;
}

// What the page shows of "user.db".
struct disk_values {
    QString account, used, free, total, folder;
    int used_percentage;
};

// Returns nullopt while the program does not run or nobody is logged in.
std::optional<disk_values> read_values() {
    using shell::to_qstring;
    if (!platform::is_window_open(platform::window_name::class_name, main_window_name)) return std::nullopt;
    const auto profile = shell::user_profile::InitUserProfile();
    if (!profile.IsUserFlagSet()) return std::nullopt;
    const auto space = profile.GetUserSpace();
    return disk_values{to_qstring(profile.GetUserAccount()),
                       to_qstring(space.used),
                       to_qstring(space.free),
                       to_qstring(space.total),
                       shell::shown_path(profile.GetUserSyncDir()),
                       profile.GetUserPe()};
}

QLabel* make_label(const QString& text, int id) {
    auto* const label = with_id(new QLabel(text), id);
    label->setTextFormat(Qt::PlainText);
    return label;
}

QLabel* make_label(const page_text& text, int id) {
    return make_label(to_qstring(text), id);
}

QLabel* make_icon() {
    QIcon icon;
    for (const char* const file : {":/pellory/norvek-32.png", ":/pellory/norvek-64.png"})
        icon.addPixmap(QPixmap(file, "PNG"));
    auto* const label = with_id(new QLabel, 1112);
    label->setPixmap(icon.pixmap(32));
    return label;
}

QFrame* make_line(int id) {
    auto* const line = with_id(new QFrame, id);
    line->setFrameStyle(QFrame::HLine | QFrame::Sunken);
    return line;
}

QWidget* make_color_key(QColor color, int id) {
    auto* const key = with_id(new CCheckBtn(color), id);
    key->setFixedSize(14, 14);
    return key;
}

// Returns the chart, which is hidden without values.
QWidget* make_chart(const std::optional<disk_values>& values) {
    auto* const chart = with_id(new CPieChart, 1122);
    chart->setFixedSize(132, 132);
    if (values)
        chart->SetUsedShare(values->used_percentage);
    else
        chart->hide();
    return chart;
}

// The page has a background of its own, so it needs the other colours too: the texts of dark themes are
// light.
void use_light_colors(QWidget& page) {
    const QColor background(252, 252, 254), buttons(239, 239, 239);
    QPalette colors(buttons, background);
    colors.setColor(QPalette::Base, background);
    page.setPalette(colors);
    page.setAutoFillBackground(true);
}

// The page's rows. Their columns hold a picture, a label and a value.
class page_rows : public QGridLayout {
public:
    page_rows() {
        setColumnStretch(2, 1);
        setHorizontalSpacing(12);
        setVerticalSpacing(8);
    }
    void add(QWidget* picture, QWidget* label, QWidget* value) {
        const int row = rowCount();
        if (picture) addWidget(picture, row, 0, Qt::AlignCenter);
        addWidget(label, row, 1);
        addWidget(value, row, 2);
    }
    void add(QWidget* wide, int first_column = 0, Qt::Alignment alignment = {}) {
        addWidget(wide, rowCount(), first_column, 1, -1, alignment);
    }
};

} // namespace

disk_page::disk_page(std::function<void()> on_change)
    : remove_(with_id(new QCheckBox(to_qstring(texts::remove_disk)), 1127)) {
    platform::write_debug_text("OnInitDialog...");
    use_light_colors(*this);
    connect(remove_, &QCheckBox::clicked, this, std::move(on_change));

    const std::optional<disk_values> values = read_values();
    const auto shown = [&](QString disk_values::* value, const QString& placeholder) {
        return values && !((*values).*value).isEmpty() ? (*values).*value : placeholder;
    };
    const QString dots = QStringLiteral("......");
    auto* const folder = with_id(new QLineEdit(shown(&disk_values::folder, "")), 1126);
    folder->setReadOnly(true);
    folder->setCursorPosition(0);
    folder->setMinimumWidth(260);
    QLabel* const folder_label = make_label(texts::sync_folder, 1125);
    folder_label->setBuddy(folder);

    auto* const rows = new page_rows;
    rows->add(make_icon(), make_label(texts::account, 1130),
              make_label(shown(&disk_values::account, to_qstring(texts::not_running)), 1129));
    rows->add(make_line(1113));
    rows->add(make_color_key(used_color, 1114), make_label(texts::used_space, 1115),
              make_label(shown(&disk_values::used, dots), 1116));
    rows->add(make_color_key(free_color, 1117), make_label(texts::free_space, 1118),
              make_label(shown(&disk_values::free, dots), 1119));
    rows->add(make_line(1123));
    rows->add(nullptr, make_label(texts::total_space, 1120),
              make_label(shown(&disk_values::total, dots), 1121));
    rows->add(make_chart(values), 0, Qt::AlignCenter);
    rows->add(make_line(1124));
    rows->add(nullptr, folder_label, folder);
    rows->add(remove_, 1);

    auto* const layout = new QVBoxLayout(this);
    layout->addLayout(rows);
    layout->addStretch();
}

void disk_page::apply() const {
    if (remove_->isChecked()) shell::UnregisterVirtualDisk();
}

} // namespace pellory

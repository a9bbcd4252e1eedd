#include "client/dialogs/options/network_page.h"

#include "client/dialogs/common/dialog_tools.h"
#include "client/text/conversions.h"
#include "client/text/locale.h"
#include "plugin_support/url/proxy_info.h"

#include <QApplication>
#include <QFormLayout>
#include <QGroupBox>
#include <QRadioButton>
#include <QValidator>
#include <algorithm>
#include <limits>

namespace client {
namespace {

using plugin_support::proxy_info;

namespace text_id {
enum : std::uint32_t {
    limits = 497,
    download = 498,
    upload = 499,
    no_limit = 500,
    proxy = 501,
    modes = 502, // three
    type = 505,
    host = 506,
    port = 507,
    needs_login = 508,
    user = 509,
    password = 510,
};
} // namespace text_id

constexpr int default_port = 80;
constexpr int max_port = 65535;

// A number that is left unfinished, such as an empty one, gives way to the last one with a beep.
class number_field : public QSpinBox {
public:
    number_field(int id, int min, int max) {
        with_id(this, id);
        setRange(min, max);
    }

private:
    void fixup(QString& text) const override {
        QApplication::beep();
        QSpinBox::fixup(text);
    }
};

QSpinBox* make_limit_field(int id) {
    auto* const field = new number_field(id, 0, std::numeric_limits<std::int32_t>::max());
    field->setSingleStep(10);
    const auto show_unit = [field](int limit) {
        field->setSuffix(limit == 0 ? LoadLocaleString(text_id::no_limit) : QStringLiteral(" KB/s"));
    };
    show_unit(0);
    QObject::connect(field, &QSpinBox::valueChanged, field, show_unit);
    return field;
}

// Accepts what fits into the engine's record. Line breaks, which come with pasted texts, are left out.
class proxy_text : public QValidator {
public:
    proxy_text(QObject* parent, bool may_hold_semicolon)
        : QValidator(parent), may_hold_semicolon_(may_hold_semicolon) {}

private:
    State validate(QString& input, int&) const override {
        constexpr qsizetype max_size = sizeof(proxy_record::host.data) - 1;
        input.removeIf([](QChar c) { return c.category() == QChar::Other_Control; });
        if (!may_hold_semicolon_ && input.contains(';')) return Invalid;
        return input.toUtf8().size() <= max_size ? Acceptable : Invalid;
    }

    const bool may_hold_semicolon_;
};

// The engine separates the texts by semicolons when it stores them. Only the password may hold one.
QLineEdit* make_proxy_field(int id, bool is_password = false) {
    auto* const field = with_id(new QLineEdit, id);
    field->setValidator(new proxy_text(field, is_password));
    if (is_password) field->setEchoMode(QLineEdit::Password); // which also cannot be copied
    return field;
}

std::int32_t to_engine(int limit) {
    return limit == 0 ? IHalvesta::no_speed_limit : limit;
}

} // namespace

CNetWorkSetDlg::CNetWorkSetDlg(program& owner)
    : service_(owner.service), download_limit_(make_limit_field(1001)), upload_limit_(make_limit_field(1002)),
      mode_(new QButtonGroup(this)), type_(with_id(new QComboBox, 1049)), host_(make_proxy_field(1050)),
      port_(new number_field(1051, 1, max_port)),
      needs_login_(with_id(new QCheckBox(LoadLocaleString(text_id::needs_login)), 1003)),
      user_(make_proxy_field(1052)), password_(make_proxy_field(1053, /*is_password=*/true)) {
    type_->addItem(QStringLiteral("HTTP"), plugin_support::HTTP_PROXY);
    type_->addItem(QStringLiteral("SOCK"), plugin_support::SOCKS5_PROXY);
    port_->setValue(default_port);

    auto* const layout = new QVBoxLayout(this);
    layout->addWidget(make_limits());
    layout->addWidget(make_proxy());
    layout->addStretch();
    if (IHalvesta2* const engine = service_.GetSyncEngine()) load(*engine);
    notice_changes();
    connect(host_, &QLineEdit::editingFinished, this, &CNetWorkSetDlg::split_address);
}

QWidget* CNetWorkSetDlg::make_limits() {
    auto* const group = new QGroupBox(LoadLocaleString(text_id::limits));
    auto* const form = new QFormLayout(group);
    form->addRow(make_label(text_id::download, download_limit_), download_limit_);
    form->addRow(make_label(text_id::upload, upload_limit_), upload_limit_);
    return group;
}

QWidget* CNetWorkSetDlg::make_proxy() {
    auto* const group = new QGroupBox(LoadLocaleString(text_id::proxy));
    auto* const layout = new QVBoxLayout(group);
    for (const int mode : {no_proxy, system_proxy, own_proxy}) {
        auto* const button = with_id(new QRadioButton(LoadLocaleString(text_id::modes + mode)), 1046 + mode);
        mode_->addButton(button, mode);
        layout->addWidget(button);
    }
    mode_->button(no_proxy)->setChecked(true);
    QWidget* const details = make_own_proxy();
    details->setEnabled(false);
    connect(mode_->button(own_proxy), &QRadioButton::toggled, details, &QWidget::setEnabled);
    layout->addWidget(details);
    return group;
}

QWidget* CNetWorkSetDlg::make_own_proxy() {
    auto* const details = new QWidget;
    auto* const address = new QHBoxLayout;
    address->addWidget(host_, 1);
    address->addWidget(make_label(text_id::port, port_));
    address->addWidget(port_);
    auto* const form = new QFormLayout(details);
    form->setContentsMargins(24, 0, 0, 0);
    form->addRow(make_label(text_id::type, type_), type_);
    form->addRow(make_label(text_id::host, host_), address);
    form->addRow(needs_login_);
    form->addRow(make_label(text_id::user, user_), user_);
    form->addRow(make_label(text_id::password, password_), password_);
    for (QLineEdit* const field : {user_, password_})
        for (QWidget* const part : {form->labelForField(field), static_cast<QWidget*>(field)}) {
            part->setEnabled(false);
            connect(needs_login_, &QCheckBox::toggled, part, &QWidget::setEnabled);
        }
    return details;
}

void CNetWorkSetDlg::load(IHalvesta2& engine) {
    std::int32_t download = 0, upload = 0, use_system = 0;
    engine.GetDownloadSpeedLimit(&download);
    engine.GetUploadSpeedLimit(&upload);
    download_limit_->setValue(std::max(download, 0));
    upload_limit_->setValue(std::max(upload, 0));

    proxy_record record{};
    engine.GetProxy(&record, &use_system);
    const proxy_info proxy = proxy_info::from_record(record).value_or(proxy_info());
    const bool has_proxy = proxy.proxy_type != plugin_support::NO_PROXY;
    if (has_proxy) type_->setCurrentIndex(type_->findData(proxy.proxy_type));
    host_->setText(to_qstring(proxy.host));
    if (proxy.port > 0 && proxy.port < max_port) port_->setValue(proxy.port);
    needs_login_->setChecked(!proxy.user.empty() && !proxy.password.empty());
    user_->setText(to_qstring(proxy.user));
    password_->setText(to_qstring(proxy.password));
    mode_->button(use_system == 1 ? system_proxy : has_proxy ? own_proxy : no_proxy)->setChecked(true);
}

// What the page itself changes later does not count.
void CNetWorkSetDlg::notice_changes() {
    for (QSpinBox* const field : {download_limit_, upload_limit_, port_})
        connect(field, &QSpinBox::valueChanged, this, &CNetWorkSetDlg::on_change);
    for (QLineEdit* const field : {host_, user_, password_})
        connect(field, &QLineEdit::textEdited, this, &CNetWorkSetDlg::on_change);
    connect(type_, &QComboBox::currentIndexChanged, this, &CNetWorkSetDlg::on_change);
    connect(mode_, &QButtonGroup::idClicked, this, &CNetWorkSetDlg::on_change);
    connect(needs_login_, &QCheckBox::clicked, this, [this](bool is_needed) {
        if (!is_needed) {
            user_->clear();
            password_->clear();
        }
        on_change();
    });
}

void CNetWorkSetDlg::split_address() {
    std::string address = to_utf8(host_->text().trimmed());
    while (address.ends_with('/')) address.pop_back();
    std::int32_t type = type_->currentData().toInt();
    if (address.starts_with("socks") && address.find("://") != address.npos) { // or socks5, or socks5h
        type = plugin_support::SOCKS5_PROXY;
        address.erase(0, address.find("://") + 3);
    }
    auto proxy = proxy_info::parse_address(address, type);
    if (!proxy) proxy = proxy_info::parse_address(address + ':' + std::to_string(port_->value()), type);
    if (!proxy || !proxy->is_valid()) return;
    host_->setText(to_qstring(proxy->host));
    port_->setValue(proxy->port);
    if (const int known = type_->findData(proxy->proxy_type); known >= 0) type_->setCurrentIndex(known);
}

void CNetWorkSetDlg::apply_values() {
    IHalvesta2* const engine = service_.GetSyncEngine();
    if (!engine) return;
    engine->SetDownloadSpeedLimit(to_engine(download_limit_->value()));
    engine->SetUploadSpeedLimit(to_engine(upload_limit_->value()));
    apply_proxy(*engine);
}

void CNetWorkSetDlg::apply_proxy(IHalvesta2& engine) {
    proxy_info proxy{.port = default_port};
    if (mode_->checkedId() == own_proxy) {
        split_address();
        proxy = {type_->currentData().toInt(), to_utf8(host_->text().trimmed()),
                 static_cast<std::uint16_t>(port_->value()), to_utf8(user_->text()),
                 to_utf8(password_->text())};
        // Without a host the engine keeps the proxy that it has.
        if (proxy.host.empty()) return mode_->button(no_proxy)->setChecked(true);
    }
    proxy_record record{};
    proxy.to_record(record);
    engine.SetProxy(&record, mode_->checkedId() == system_proxy);
}

} // namespace client

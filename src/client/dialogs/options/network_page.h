#pragma once

#include "client/dialogs/options/option_page.h"
#include "client/program.h"

#include <QButtonGroup>
#include <QCheckBox>
#include <QComboBox>
#include <QLineEdit>
#include <QSpinBox>

namespace client {

// The page with the speed limits and the proxy. The engine keeps both.
class CNetWorkSetDlg : public option_page {
    Q_OBJECT

public:
    explicit CNetWorkSetDlg(program& owner);

private:
    enum proxy_mode { no_proxy, system_proxy, own_proxy };

    QWidget* make_limits();
    QWidget* make_proxy();
    QWidget* make_own_proxy();
    void notice_changes();
    void load(IHalvesta2& engine);
    // Moves what was entered with the host, as in "http://proxy.example.org:3128", to the fields for it.
    void split_address();
    void apply_values() override;
    void apply_proxy(IHalvesta2& engine);

    const DownloadService& service_;
    QSpinBox *const download_limit_, *const upload_limit_; // 0: none
    QButtonGroup* const mode_;
    QComboBox* const type_;
    QLineEdit* const host_;
    QSpinBox* const port_;
    QCheckBox* const needs_login_;
    QLineEdit *const user_, *const password_;
};

} // namespace client

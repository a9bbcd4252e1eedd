// Whether a window can be read and used on the desktops that people have.
#pragma once

#include <QAbstractButton>
#include <QApplication>
#include <QDialogButtonBox>
#include <QLabel>
#include <map>
#include <ostream>

// A desktop on which all windows must be readable.
struct desktop {
    // Ends up in test names, so it may hold only letters, digits and underscores.
    const char* name;
    const char* language;
    bool is_dark;
    const char* scale;
    int font_size = 10;

    void set_look() const;
};

inline constexpr desktop desktops[] = {
    {"english_light", "en_US.UTF-8", false, "1"},          {"english_dark_2x", "en_US.UTF-8", true, "2"},
    {"english_large_font", "en_US.UTF-8", false, "1", 14}, {"simplified_light_2x", "zh_CN.UTF-8", false, "2"},
    {"simplified_dark", "zh_CN.UTF-8", true, "1"},         {"traditional_light", "zh_TW.UTF-8", false, "1"},
    {"traditional_dark_2x", "zh_TW.UTF-8", true, "2"},
};

inline std::ostream& operator<<(std::ostream& out, const desktop& which) {
    return out << which.name;
}

inline QPalette dark_palette() {
    // Qt derives the remaining colors, such as that of the text, from these two for buttons and
    // windows.
    QPalette palette(QColor(56, 58, 62), QColor(43, 45, 48));
    palette.setColor(QPalette::Base, QColor(30, 31, 34));
    return palette;
}

inline void desktop::set_look() const {
    // Needs an existing QApplication. The light look sets a default palette, which also undoes a
    // dark one from an earlier test.
    QApplication::setPalette(is_dark ? dark_palette() : QPalette());
    QFont font = QApplication::font();
    font.setPointSize(font_size);
    QApplication::setFont(font);
}

// Returns what cannot be read in full.
inline std::string clipped_texts(const QWidget& window) {
    std::string found;
    for (const QWidget* const control : window.findChildren<QWidget*>()) {
        const auto* const label = qobject_cast<const QLabel*>(control);
        const auto* const button = qobject_cast<const QAbstractButton*>(control);
        if (!control->isVisible() || (!label && !button)) continue;
        const QString text = label ? label->text() : button->text();
        // A label that wraps needs more height the narrower it is. If it is 300 wide and needs 48
        // there but is only 32 high, it is reported.
        const int height = control->hasHeightForWidth() ? control->heightForWidth(control->width())
                                                        : control->minimumSizeHint().height();
        // A wrapped label may be narrower than its hint, so just its height counts.
        const int width = label && label->wordWrap() ? 0 : control->minimumSizeHint().width();
        if (control->width() < width || control->height() < height) found += text.toStdString() + '\n';
    }
    return found;
}

// Returns the keys that lead to more than one control of a window.
inline std::string shared_keys(const QWidget& window) {
    std::map<QString, int> controls;
    for (const auto* const button : window.findChildren<QAbstractButton*>())
        if (button->isVisible()) ++controls[QKeySequence::mnemonic(button->text()).toString()];
    // A label's key moves the focus to its buddy, so without one it leads nowhere and is not
    // counted.
    for (const auto* const label : window.findChildren<QLabel*>())
        if (label->isVisible() && label->buddy())
            ++controls[QKeySequence::mnemonic(label->text()).toString()];
    if (window.findChild<QDialogButtonBox*>())
        for (const char* const key : {"Alt+O", "Alt+C"}) ++controls[key]; // of OK and Cancel on most desktops
    std::string found;
    // The empty key gathers the texts that have no shortcut, so its count means nothing.
    for (const auto& [key, count] : controls)
        if (!key.isEmpty() && count > 1) found += key.toStdString() + ' ';
    return found;
}

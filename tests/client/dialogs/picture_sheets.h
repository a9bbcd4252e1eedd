/*
 * Places pictures in rows on a sheet, each row as high as its tallest picture, and saves the sheet
 * as a PNG file when the next one no longer fits. The destructor saves the last sheet.
 */
#pragma once

#include <QPainter>
#include <QPixmap>
#include <algorithm>

// Puts pictures beside and below one another on numbered sheets, such as FOLDER/en-1.png.
class picture_sheets {
public:
    picture_sheets(QString path, QColor ground) : path_(std::move(path)), ground_(ground) {}
    ~picture_sheets() { save(); }

    void add(const QPixmap& picture) {
        // Two pictures 900 wide need two rows: the second would start at 912 and end at 1812,
        // beyond 1680.
        if (place_.x() + picture.width() > width) place_ = {0, bottom_};
        if (place_.y() > 0 && place_.y() + picture.height() > height) save();
        if (sheet_.isNull()) {
            // Grows for a first picture larger than the usual sheet, which would otherwise be cut
            // off.
            sheet_ = QPixmap(std::max(width, picture.width()), std::max(height, picture.height()));
            sheet_.fill(ground_);
        }
        QPainter(&sheet_).drawPixmap(QRect(place_, picture.size()), picture);
        bottom_ = std::max(bottom_, place_.y() + picture.height() + gap);
        place_.rx() += picture.width() + gap;
    }

private:
    static constexpr int width = 1680, height = 1120, gap = 12;

    void save() {
        if (!sheet_.isNull()) sheet_.save(path_ + '-' + QString::number(++count_) + ".png");
        sheet_ = {};
        place_ = {};
        bottom_ = 0;
    }

    const QString path_;
    const QColor ground_;
    QPixmap sheet_;
    QPoint place_;
    int bottom_ = 0;
    int count_ = 0;
};

// The picture at the top of a dialog.
#pragma once

#include <QLabel>
#include <string>
#include <string_view>

namespace client {

class COptionBanner : public QLabel {
    Q_OBJECT

public:
    using QLabel::QLabel;

    // Sets a picture of the images folder, which is read when it is first shown: a wizard has many. The
    // banner keeps its size also when the file is missing.
    void SetImage(std::string_view file, int width, int height);

private:
    void showEvent(QShowEvent* event) override;

    std::string file_;
};

} // namespace client

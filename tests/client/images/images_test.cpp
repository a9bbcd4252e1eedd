/*
 * Draws small pictures into a scratch folder, loads them through the client's functions and checks
 * size, resolution and transparency; the last tests paint a button bar and measure a label. Qt
 * needs an application object before pixmaps and widgets, so the tests that use them create one
 * first, with the scale of the screen as its argument where that matters. A picture that cannot be
 * found gives a null result, not an error.
 */
#include "client/images/images.h"

#include "client/images/background_util.h"
#include "client/images/skin_static.h"
#include "client/offscreen_application.h"
#include "support/scratch_folder.h"

#include <QPainter>
#include <gmock/gmock.h>

namespace {

using namespace client;

// Pictures that tests draw themselves. The program's own are named without a folder.
class images : public testing::Test {
protected:
    // Saves a square picture and returns its path.
    std::string draw(const std::string& name, int size, const QColor& color = Qt::red) const {
        // This format has an alpha channel, without which the half transparent colour would be
        // saved as opaque.
        QImage picture(size, size, QImage::Format_ARGB32);
        picture.fill(color);
        const std::string path = folder_.native() / name;
        // ASSERT_TRUE would not compile in a function that returns a value, and going on would
        // blame the loader for a file that was never there.
        if (!picture.save(QString::fromStdString(path))) std::abort();
        return path;
    }

private:
    const scratch_folder folder_;
};

TEST_F(images, lie_beside_the_program) {
    // The link leads to the running program, so the result does not depend on the working
    // directory.
    const auto program = std::filesystem::read_symlink("/proc/self/exe").parent_path();
    EXPECT_EQ(image_path("menu-icon.png").toStdString(), program / "Resources/zh-CN/Images/menu-icon.png");
}

TEST_F(images, come_in_the_resolution_of_the_screen) {
    const std::string both = draw("both.png", 10);
    const std::string one = draw("one.png", 10);
    draw("both@2x.png", 20);
    {
        // The block ends this application before the next begins, as Qt allows one at a time.
        const offscreen_application application("1");
        EXPECT_EQ(LoadImageFromFileOrResource(both).size(), QSize(10, 10));
    }
    const offscreen_application application("2");
    // At scale 2 the file with "@2x" is taken: 20 pixels that still cover 10 units of layout. The
    // other picture has no such file and keeps its 10 pixels.
    EXPECT_EQ(LoadImageFromFileOrResource(both).size(), QSize(20, 20));
    EXPECT_EQ(LoadImageFromFileOrResource(both).deviceIndependentSize(), QSizeF(10, 10));
    EXPECT_EQ(LoadImageFromFileOrResource(one).size(), QSize(10, 10));
}

TEST_F(images, keep_their_transparency) {
    const offscreen_application application;
    const QPixmap picture = LoadImageFromFileOrResource(draw("half.png", 4, QColor(200, 100, 0, 128)));
    EXPECT_EQ(picture.toImage().pixelColor(1, 1).alpha(), 128);
}

TEST_F(images, make_an_icon_of_all_sizes_that_exist) {
    const offscreen_application application;
    const std::string largest = draw("state-48.png", 48);
    draw("state-16.png", 16);
    // Cuts off the 7 characters of "-48.png". What remains ends in "state", to which load_icon
    // adds the sizes.
    const QIcon icon = load_icon(largest.substr(0, largest.size() - 7));
    EXPECT_THAT(icon.availableSizes(), testing::UnorderedElementsAre(QSize(16, 16), QSize(48, 48)));
    // The 16 pixel picture would have to grow to fill 22, so the result must come from the one
    // with 48.
    EXPECT_EQ(icon.pixmap(22).size(), QSize(22, 22)); // scaled down, not up
}

TEST_F(images, may_be_missing) {
    const offscreen_application application;
    EXPECT_TRUE(LoadImageFromFileOrResource("no such picture.png").isNull());
    EXPECT_TRUE(load_icon("no such icon").isNull());
}

TEST_F(images, fill_the_button_bar_below_a_page) {
    const offscreen_application application;
    QImage window(4, 320, QImage::Format_ARGB32);
    window.fill(Qt::white);
    QPainter painter(&window);
    CBackgroundUtil background;

    EXPECT_FALSE(background.DrawButtonBar(painter, 314));
    ASSERT_TRUE(background.LoadBackground(draw("bar.png", 4)));
    EXPECT_TRUE(background.DrawButtonBar(painter, 314));
    // Row 313 is the last of the page and row 314 the first of the bar, so an offset by one shows
    // in either check.
    EXPECT_EQ(window.pixelColor(0, 313), Qt::white);
    EXPECT_EQ(window.pixelColor(0, 314), Qt::red);

    // A failed load also drops the picture loaded before, so the bar is no longer drawn.
    EXPECT_FALSE(background.LoadBackground("no such picture.png"));
    EXPECT_FALSE(background.DrawButtonBar(painter, 314));
    EXPECT_TRUE(background.LoadBackground(""));
    EXPECT_FALSE(background.DrawButtonBar(painter, 314));
}

TEST(skin_static, shows_names_from_outside_as_they_are) {
    const offscreen_application application;
    CSkinXStatic line, plain;
    line.setText("<b>a</b> & b");
    plain.setText("a");
    EXPECT_GT(line.sizeHint().width(), 3 * plain.sizeHint().width()); // markup would leave "a & b"

    line.SetTextColor(Qt::red);
    EXPECT_EQ(line.palette().color(QPalette::WindowText), Qt::red);
    // An invalid colour takes the label back to the default, which the untouched label still has.
    line.SetTextColor({});
    EXPECT_EQ(line.palette().color(QPalette::WindowText), plain.palette().color(QPalette::WindowText));
}

} // namespace

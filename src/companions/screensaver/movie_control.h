#pragma once

#include <QWidget>
#include <functional>

namespace glimsave {

// The numbers are those of the settings that movies are made for.
enum class scale_mode { exact_fit = 2 }; // stretches the movie to the control

// A widget that plays a movie, in which the user can click.
class movie_control : public QWidget {
public:
    using QWidget::QWidget;

    virtual void set_menu(bool shown) = 0; // the context menu
    virtual void set_scale_mode(scale_mode mode) = 0;
    virtual void set_movie(const QString& path) = 0; // plays it, or shows nothing if it cannot be read

    // Receives each call that the movie makes, as XML.
    std::function<void(std::string_view request)> flash_call;
};

} // namespace glimsave

// One notice that the user sees, wherever it is shown.
#pragma once

#include <QString>
#include <functional>
#include <utility>

namespace client {

// A notice is created with `new`. It ends by itself, when its time is over or the user closes it, and then
// deletes itself from the event loop. Until it has ended, its owner may delete it.
class notice {
public:
    static constexpr int until_closed = -1; // in place of a time

    virtual ~notice() = default;

    // Shows the notice with these texts, or replaces those of one that is shown. That does not change its
    // time.
    virtual void SetTexts(const QString& title, const QString& body) = 0;
    // Ends the notice at once.
    virtual void Hide() = 0;

    std::function<void()> clicked; // called when the user clicks the text, before the notice ends
    std::function<void()> ended;   // called once, before the notice deletes itself

protected:
    void report_end() {
        clicked = nullptr;
        if (const auto report = std::exchange(ended, nullptr)) report();
    }
};

} // namespace client

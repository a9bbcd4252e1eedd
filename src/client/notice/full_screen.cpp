#include "client/notice/full_screen.h"

#include <QGuiApplication>
#include <algorithm>
#include <array>
#include <cstdlib>
#include <memory>
#include <string_view>
#include <vector>
#include <xcb/xcb.h>

namespace client {
namespace {

struct free_memory {
    void operator()(void* reply) const { std::free(reply); }
};
template <class T>
using reply = std::unique_ptr<T, free_memory>;

// Returns the values of a window's property, or none if there is no such window or property.
std::vector<std::uint32_t> values_of(xcb_connection_t* server, xcb_window_t window, xcb_atom_t property,
                                     xcb_atom_t type) {
    constexpr std::uint32_t max_values = 64;
    const auto request = xcb_get_property(server, false, window, property, type, 0, max_values);
    const reply<xcb_get_property_reply_t> values(xcb_get_property_reply(server, request, nullptr));
    if (!values || values->format != 32) return {};
    const auto* const first = static_cast<const std::uint32_t*>(xcb_get_property_value(values.get()));
    return {first, first + values->value_len};
}

} // namespace

bool IsFullScreenAppRunning() {
    const auto* const x11 = qGuiApp->nativeInterface<QNativeInterface::QX11Application>();
    xcb_connection_t* const server = x11 ? x11->connection() : nullptr; // none on the offscreen platform
    return server && is_active_window_full_screen(server);
}

bool is_active_window_full_screen(xcb_connection_t* server) {
    constexpr std::array<std::string_view, 3> names{"_NET_ACTIVE_WINDOW", "_NET_WM_STATE",
                                                    "_NET_WM_STATE_FULLSCREEN"};
    std::array<xcb_intern_atom_cookie_t, 3> requests;
    std::ranges::transform(names, requests.begin(), [server](std::string_view name) {
        return xcb_intern_atom(server, false, static_cast<std::uint16_t>(name.size()), name.data());
    });
    std::array<xcb_atom_t, 3> atoms;
    std::ranges::transform(requests, atoms.begin(), [server](xcb_intern_atom_cookie_t request) {
        const reply<xcb_intern_atom_reply_t> atom(xcb_intern_atom_reply(server, request, nullptr));
        return atom ? atom->atom : xcb_atom_t{XCB_ATOM_NONE};
    });
    const auto [active_window, state, full_screen] = atoms;

    const xcb_window_t root = xcb_setup_roots_iterator(xcb_get_setup(server)).data->root;
    const auto active = values_of(server, root, active_window, XCB_ATOM_WINDOW);
    return !active.empty() &&
           std::ranges::count(values_of(server, active.front(), state, XCB_ATOM_ATOM), full_screen) > 0;
}

} // namespace client

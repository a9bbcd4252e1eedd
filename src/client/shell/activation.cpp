#include "client/shell/activation.h"

#include <QByteArray>
#include <QtGlobal>

namespace client {
namespace {

// Qt too puts the token of a click on the tray icon there, and takes it from there for a window. Programs
// that are started inherit it.
constexpr auto variable = "XDG_ACTIVATION_TOKEN";

} // namespace

void set_activation_token(const std::string& token) {
    token.empty() ? qunsetenv(variable) : qputenv(variable, QByteArray::fromStdString(token));
}

std::string take_activation_token() {
    std::string token = qgetenv(variable).toStdString();
    qunsetenv(variable);
    return token;
}

} // namespace client

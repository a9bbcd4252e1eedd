#pragma once

#include <exception>
#include <string>

// Returns the text of the exception that the action throws, or "no failure".
template <class Exception = std::exception, class Action>
std::string failure_of(Action action) {
    try {
        action();
        return "no failure";
    } catch (const Exception& failure) {
        return failure.what();
    }
}

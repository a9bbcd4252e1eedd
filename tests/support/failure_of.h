#pragma once

#include <exception>
#include <string>

// The text of the exception that an action throws, and "no failure" when it throws none.
template <class Exception = std::exception, class Action>
std::string failure_of(Action action) {
    try {
        action();
        return "no failure";
    } catch (const Exception& failure) {
        return failure.what();
    }
}

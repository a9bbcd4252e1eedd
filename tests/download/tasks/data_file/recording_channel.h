/*
 * Records which messages were sent to a channel, so that a test can compare them with the expected
 * ones. The overloads drop their texts and inserted values and pass the two numbers to add, which
 * appends to both lists and reports success. Entries at the same index therefore belong to the
 * same line, in the order of the calls.
 */
#pragma once

#include "interfaces/host/connect_info.h"
#include "platform/com/com_object.h"

#include <vector>

namespace ferrant {

// Keeps the message number and the resource number of every line. A plain text has the number 0.
struct recording_channel final : platform::com_object<IConnectInfo> {
    using number = std::int32_t;

    HRESULT AddText(number, tagSTRING, number resource, number) override { return add(0, resource); }
    HRESULT AddMessage(number, number n, number resource, number) override { return add(n, resource); }
    HRESULT AddMessageInt(number, number n, number, number resource, number) override {
        return add(n, resource);
    }
    HRESULT AddMessageInt64(number, number n, std::int64_t, number resource, number) override {
        return add(n, resource);
    }
    HRESULT AddMessageIntInt(number, number n, number, number, number resource, number) override {
        return add(n, resource);
    }
    HRESULT AddMessageText(number, number n, tagSTRING, number resource, number) override {
        return add(n, resource);
    }
    HRESULT AddMessageTextText(number, number n, tagSTRING, tagSTRING, number resource, number) override {
        return add(n, resource);
    }
    HRESULT AddMessageIntText(number, number n, number, tagSTRING, number resource, number) override {
        return add(n, resource);
    }
    HRESULT AddMessageTextInt(number, number n, tagSTRING, number, number resource, number) override {
        return add(n, resource);
    }
    // Lines cannot be read back this way, as their texts are not kept; tests read the lists
    // instead.
    HRESULT TakeLines(char*, std::uint32_t, std::uint32_t*, number*) override { return E_NOTIMPL; }

    // Append to both lists here and nowhere else, or their indexes no longer match.
    HRESULT add(number message, number resource) {
        messages.push_back(message);
        resources.push_back(resource);
        return S_OK;
    }

    std::vector<number> messages, resources;
};

} // namespace ferrant

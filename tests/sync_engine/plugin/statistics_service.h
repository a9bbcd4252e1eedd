/*
 * Collects the records that the engine reports, so that tests can look into them. ReportData
 * appends each record under a lock and take hands over all of them and empties the list, so a test
 * sees a record once. The reader methods of reported_record fetch values from the kept object only
 * when asked.
 */
#pragma once

#include "interfaces/host/zu_data.h"
#include "interfaces/servers/zu_statistics.h"
#include "platform/com/com_object.h"
#include "plugin_support/com/string_ex.h"
#include "plugin_support/com/string_setter.h"

#include <gtest/gtest.h>
#include <utility>

// One record that the engine has reported.
struct reported_record {
    com_ptr<IZuData> data;

    std::string name() const {
        std::string text;
        plugin_support::CStringSetter setter(&text);
        data->GetName(&setter);
        return text;
    }
    std::string text(const std::string& member) const {
        // Stays in place if the record sets no string, which tells a missing member from an empty
        // one.
        std::string text = "none";
        plugin_support::CStringSetter setter(&text);
        data->GetString(plugin_support::STRING_EX(member), &setter);
        return text;
    }
    std::int64_t number(const std::string& member) const {
        // A missing member reads as 0, so a counter that was not reported and one that is zero
        // look the same.
        std::int64_t value = 0;
        data->GetInt64(plugin_support::STRING_EX(member), &value);
        return value;
    }
};

// Stands in for the statistics plug-in, and keeps what it is given.
class statistics_service final : public platform::com_object<IZuStatistics> {
public:
    // Returns the records since the last call.
    std::vector<reported_record> take() {
        // A report may arrive while a test takes the list.
        const std::scoped_lock guard(lock_);
        return std::exchange(records_, {});
    }

private:
    // The engine is expected to use ReportData alone; the other ways of reporting are refused.
    HRESULT AddPassiveObject(IStatObject*) override { return E_NOTIMPL; }
    HRESULT RemovePassiveObject(IStatObject*) override { return E_NOTIMPL; }
    HRESULT AddStatObject(IStatObject*) override { return E_NOTIMPL; }
    HRESULT RemoveStatObject(IStatObject*) override { return E_NOTIMPL; }
    HRESULT ReportStatObject(guid, IStatObject*) override { return E_NOTIMPL; }
    HRESULT ReportData(std::uint32_t length, const char* module, IZuData* record) override {
        // The name comes with its length, so the comparison does not rely on a terminating null.
        EXPECT_EQ(std::string_view(module, length), "halvesta_stat");
        const std::scoped_lock guard(lock_);
        records_.push_back({record});
        return S_OK;
    }

    std::vector<reported_record> records_;
};

#include "plugin_support/base/eval_expression.h"

#include <gtest/gtest.h>
#include <optional>

namespace plugin_support {
namespace {

std::optional<double> eval(const std::string& text) {
    static const std::map<std::string, double> variables = {{"a", 3}, {"b", 4.5}, {"zero", 0}, {"rand_", 1}};
    double value;
    return eval_expression(variables, text, value) ? std::optional(value) : std::nullopt;
}

TEST(eval_expression, computes) {
    const struct {
        const char* text;
        std::optional<double> value;
    } cases[] = {
        {"add(a,b)", 7.5},
        {"add(a, b)", {}},
        {"sub(a,b)", -1.5},
        {"mul(a,b)", 13.5},
        {"div(b,a)", 1.5},
        {"div(a,0.5)", {}},
        {"div(a,-2)", -1.5},
        {"mod(7.9,3.9)", 1},
        {"mod(-1,10)", 5}, // 4294967295 % 10
        {"mod(a,0.5)", {}},
        {"mod(a,4294967296)", {}},
        {"mod(pow(10,400),7)", 0},
        {"max(a,b)", 4.5},
        {"min(a,b)", 3},
        {"and(a,zero)", 0},
        {"and(a,b)", 1},
        {"or(a,zero)", 1},
        {"or(-1,zero)", 0},
        {"cmp(a,b)", -1},
        {"cmp(b,a)", 1},
        {"cmp(a,a)", 0},
        {"equal(a,3)", 1},
        {"greater(a,b)", 0},
        {"less(a,b)", 1},
        {"log10(1000,1)", 3},
        {"log10(0.5,1)", 0},
        {"pow(2,10)", 1024},
        {"max(sub(a,b),mul(add(a,1),min(b,2)))", 8},
        {"add(a,b)more", 7.5},
        {"zero", 0},
        {"0", {}},
        {"+2.5x", 2.5},
        {"+-2.5", {}},
        {"unknown", {}},
        {"nan", {}},
        {"", {}},
        {"unknown(a,b)", {}},
        {"(a,b)", {}},
        {"add(a,b", {}},
        {"add(a,)", {}},
        {"add)a,b(", {}},
        {"a,b", {}},
        {"add(a,b),", 7.5},
    };
    for (const auto& c : cases) EXPECT_EQ(eval(c.text), c.value) << c.text;
}

TEST(eval_expression, supports_random_numbers_and_time) {
    for (int i = 0; i < 100; ++i) {
        const auto value = eval("rand");
        ASSERT_TRUE(value && *value >= 0 && *value <= 32767);
    }
    EXPECT_GT(eval("GetTickCount"), 0);
}

} // namespace
} // namespace plugin_support

#include "plugin_support/com/singleton.h"

#include <gtest/gtest.h>

namespace {

struct store : plugin_support::singleton_ex<store> {
    store() { ++alive; }
    ~store() { --alive; }
    static inline int alive = 0;
};

TEST(singleton_ex, lives_from_the_first_user_to_the_last) {
    EXPECT_EQ(store::instance(), nullptr);
    store* const made = store::create();
    EXPECT_EQ(store::create(), made);
    store::release();
    EXPECT_EQ(store::instance(), made);
    store::release();
    EXPECT_EQ(store::instance(), nullptr);
    EXPECT_EQ(store::alive, 0);
    store::release(); // one too many changes nothing
    EXPECT_NE(store::create(), nullptr);
    store::release();
    EXPECT_EQ(store::alive, 0);
}

} // namespace

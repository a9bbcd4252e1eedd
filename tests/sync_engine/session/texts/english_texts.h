#pragma once

#include "support/environment.h"
#include "sync_engine/session/texts/locale_module.h"

#include <gtest/gtest.h>

namespace halvesta {

// The engine's texts in English, whatever the language of whoever runs the tests.
struct english_texts : locale_module {
    english_texts() {
        const environment no_language({"LC_ALL", "LC_MESSAGES", "LANG"}, {});
        EXPECT_TRUE(load());
    }
};

} // namespace halvesta

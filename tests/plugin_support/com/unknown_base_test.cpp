#include "plugin_support/com/unknown_base.h"

#include "plugin_support/com/string_ex.h"
#include "plugin_support/com/string_setter.h"

#include <gmock/gmock.h>
#include <thread>

namespace {

using namespace plugin_support;
using testing::ElementsAre;
using testing::IsEmpty;

class shared_thing : public counted<CUnknownMultiThread, IStringSetter> {
public:
    explicit shared_thing(bool* destroyed = nullptr) : counted("shared_thing"), destroyed_(destroyed) {}
    HRESULT Set(std::uint32_t, const char*) override { return S_OK; }

private:
    ~shared_thing() override {
        if (destroyed_) *destroyed_ = true;
    }
    bool* destroyed_;
};

TEST(unknown_base, dies_with_its_last_reference) {
    bool destroyed = false;
    auto* const thing = new shared_thing(&destroyed);
    EXPECT_EQ(platform::can_unload_now(), S_FALSE);
    EXPECT_EQ(thing->AddRef(), 2u);
    EXPECT_EQ(thing->Release(), 1u);
    EXPECT_FALSE(destroyed);
    EXPECT_EQ(thing->Release(), 0u);
    EXPECT_TRUE(destroyed);
    EXPECT_EQ(platform::can_unload_now(), S_OK);
}

TEST(unknown_base, loses_no_reference_between_threads) {
    bool destroyed = false;
    auto* const thing = new shared_thing(&destroyed);
    const auto use = [&] {
        for (int i = 0; i < 10'000; ++i) com_ptr<IStringSetter>(thing).as<IStringSetter>();
    };
    std::thread other(use);
    use();
    other.join();
    EXPECT_EQ(thing->Release(), 0u);
    EXPECT_TRUE(destroyed);
}

// The holder of the reference would go on using a destroyed object.
TEST(unknown_base, ends_the_process_when_destroyed_while_referenced) {
    const auto leak = [] {
        std::string text;
        CStringSetter setter(&text);
        setter.AddRef();
    };
    EXPECT_DEATH(leak(), "CUnknownSingleThread .*m_dwRef == 1\\) not true, detail: "
                         "CStringSetter@plugin_support_tests file: UnknownBase line: 28");
}

TEST(string_setter, stores_what_the_callee_sets) {
    std::string text = "before";
    CStringSetter setter(&text);
    const com_ptr<IStringSetter> passed = com_ptr<IUnknown>(&setter).as<IStringSetter>();
    EXPECT_EQ(text, "before");
    passed->Set(3, "abcdef");
    EXPECT_EQ(text, "abc");
    passed->Set(3, "a\0b");
    EXPECT_EQ(text, std::string("a\0b", 3));
    passed->Set(0, nullptr);
    EXPECT_EQ(text, "");
}

TEST(string_setter, stores_a_list) {
    const std::vector<std::string> sent{"a", "", "c"};
    std::vector<std::string> received{"before"};
    CStringArraySetter setter(&received);
    setter.Set(STRING_ARRAY_EX(sent));
    EXPECT_THAT(received, ElementsAre("a", "", "c"));
    setter.Set(STRING_ARRAY_EX(sent, true));
    EXPECT_THAT(received, ElementsAre("a", "", "c"));
    setter.Set(STRING_ARRAY_EX({}));
    EXPECT_THAT(received, IsEmpty());
}

TEST(string_ex, refers_to_its_source_and_is_never_null) {
    const std::string text = "abc";
    EXPECT_EQ(STRING_EX(text).data, text.data());
    EXPECT_EQ(STRING_EX(text).length, 3u);
    for (const STRING_EX& empty : {STRING_EX(std::string()), STRING_EX(static_cast<const char*>(nullptr)),
                                   STRING_EX(std::string_view())}) {
        EXPECT_EQ(empty.length, 0u);
        EXPECT_NE(empty.data, nullptr);
    }
}

TEST(string_ex, copies_an_array_on_demand) {
    std::vector<std::string> texts{"a", ""};
    const STRING_ARRAY_EX borrowed(texts), owned(texts, true);
    EXPECT_EQ(borrowed.items[0].data, texts[0].data());
    texts[0] = "x";
    ASSERT_EQ(owned.count, 2u);
    EXPECT_STREQ(owned.items[0].data, "a");
    EXPECT_EQ(owned.items[1].data, nullptr);
}

} // namespace

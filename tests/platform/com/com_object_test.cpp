/*
 * Tests COM objects through a small class with two interfaces: first its identity across them,
 * then its creation by a class factory and the count that decides whether the library may be
 * unloaded. A further test covers the text form of GUIDs.
 */
#include "platform/com/com_object.h"

#include <gtest/gtest.h>

namespace {

using platform::com_object;
using platform::make_object;

struct ISpeaker : IUnknown {
    static constexpr guid iid = "{6E2F2A33-0A70-4C4F-9E0F-0D8C9A1B2C3D}"_guid;
    virtual HRESULT Speak(std::int32_t* out) = 0;
};

struct ICounter : IUnknown {
    static constexpr guid iid = "{6e2f2a34-0a70-4c4f-9e0f-0d8c9a1b2c3d}"_guid;
    virtual HRESULT Count() = 0;
};

class parrot : public com_object<ISpeaker, ICounter> {
public:
    // The comma operator stores the value and then returns S_OK.
    HRESULT Speak(std::int32_t* out) override { return *out = 42, S_OK; }
    HRESULT Count() override { return S_FALSE; }
};

constexpr guid parrot_class = "{11111111-2222-3333-4444-555555555555}"_guid;
constexpr platform::class_entry classes[] = {{parrot_class, platform::create_object<parrot>}};

TEST(com_object, returns_its_interfaces_with_one_identity) {
    auto speaker = com_ptr<ISpeaker>(make_object<parrot>().get());
    auto counter = speaker.as<ICounter>();
    ASSERT_TRUE(counter);
    EXPECT_EQ(counter->Count(), S_FALSE);
    // COM requires that asking for IUnknown gives the same pointer whichever interface is asked.
    EXPECT_EQ(counter.as<IUnknown>(), speaker.as<IUnknown>());

    // Begins as a non-null pointer, so that the check below shows that a refused query clears it.
    void* unsupported = &speaker;
    EXPECT_EQ(speaker->QueryInterface(parrot_class, &unsupported), E_NOINTERFACE);
    EXPECT_EQ(unsupported, nullptr);
}

TEST(com_object, keeps_its_library_loaded_while_it_lives) {
    com_ptr<IClassFactory> factory;
    ASSERT_EQ(platform::get_class_object(classes, parrot_class, IClassFactory::iid, factory.out_void()),
              S_OK);
    com_ptr<ISpeaker> made;
    ASSERT_EQ(factory->CreateInstance(nullptr, ISpeaker::iid, made.out_void()), S_OK);
    // With the factory gone, the object alone must keep the library loaded.
    factory = nullptr;
    EXPECT_EQ(platform::can_unload_now(), S_FALSE);
    made = nullptr;
    EXPECT_EQ(platform::can_unload_now(), S_OK);

    // An interface's identifier serves here as a class that the table does not list.
    EXPECT_EQ(platform::get_class_object(classes, ICounter::iid, IClassFactory::iid, factory.out_void()),
              CLASS_E_CLASSNOTAVAILABLE);
}

TEST(guid, reads_only_the_registry_form) {
    guid parsed;
    EXPECT_TRUE(parse_guid("{00000000-0000-0000-c000-000000000046}", parsed));
    EXPECT_EQ(parsed, IUnknown::iid);
    // In turn: nothing, no braces, a digit too few, a letter that is not hexadecimal, and a space
    // in place of a hyphen.
    for (const char* text :
         {"", "00000000-0000-0000-C000-000000000046", "{00000000-0000-0000-C000-00000000004}",
          "{00000000-0000-0000-C000-00000000004G}", "{00000000 0000-0000-C000-000000000046}"})
        EXPECT_FALSE(parse_guid(text, parsed)) << text;
}

} // namespace

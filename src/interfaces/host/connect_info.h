#pragma once

#include "interfaces/com/tag_string.h"
#include "interfaces/com/unknown.h"

// A queue of short log lines about a transfer. Most are built from numbered templates, in which "$1" and "$2"
// are replaced. String arguments are read up to their NUL.
struct IConnectInfo : IUnknown {
    static constexpr guid iid = "{17F77AE6-68CE-4495-8BE9-B11353F94475}"_guid;

    virtual HRESULT AddText(std::int32_t level, tagSTRING text, std::int32_t tag1, std::int32_t tag2) = 0;
    virtual HRESULT AddMessage(std::int32_t level, std::int32_t number, std::int32_t tag1,
                               std::int32_t tag2) = 0;
    virtual HRESULT AddMessageInt(std::int32_t level, std::int32_t number, std::int32_t value,
                                  std::int32_t tag1, std::int32_t tag2) = 0;
    virtual HRESULT AddMessageInt64(std::int32_t level, std::int32_t number, std::int64_t value,
                                    std::int32_t tag1, std::int32_t tag2) = 0;
    virtual HRESULT AddMessageIntInt(std::int32_t level, std::int32_t number, std::int32_t value1,
                                     std::int32_t value2, std::int32_t tag1, std::int32_t tag2) = 0;
    virtual HRESULT AddMessageText(std::int32_t level, std::int32_t number, tagSTRING text, std::int32_t tag1,
                                   std::int32_t tag2) = 0;
    virtual HRESULT AddMessageTextText(std::int32_t level, std::int32_t number, tagSTRING text1,
                                       tagSTRING text2, std::int32_t tag1, std::int32_t tag2) = 0;
    virtual HRESULT AddMessageIntText(std::int32_t level, std::int32_t number, std::int32_t value,
                                      tagSTRING text, std::int32_t tag1, std::int32_t tag2) = 0;
    virtual HRESULT AddMessageTextInt(std::int32_t level, std::int32_t number, tagSTRING text,
                                      std::int32_t value, std::int32_t tag1, std::int32_t tag2) = 0;

    // Moves whole lines into the buffer: their count, then each line with its tags, level and length. Sets
    // `flag` to 1 if more lines remain, and to -4 if the buffer is too small for the first.
    virtual HRESULT TakeLines(char* buffer, std::uint32_t size, std::uint32_t* used, std::int32_t* flag) = 0;
};

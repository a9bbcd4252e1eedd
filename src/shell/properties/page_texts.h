// The texts of the page.
#pragma once

#include <QString>
#include <cstdint>

namespace pellory {

// A text of the locale library, and what stands in for it if that is missing.
struct page_text {
    std::uint32_t id;
    const char16_t* built_in;
};

namespace texts {
inline constexpr page_text title{600, u"常规"};
inline constexpr page_text account{601, u"Tollamir账号："};
inline constexpr page_text not_running{602, u"Tollamir未启动"};
inline constexpr page_text used_space{603, u"已用空间："};
inline constexpr page_text free_space{604, u"可用空间："};
inline constexpr page_text total_space{605, u"Tollamir总容量："};
inline constexpr page_text sync_folder{606, u"Tollamir同步目录："};
inline constexpr page_text remove_disk{607, u"禁止添加虚拟磁盘"};
} // namespace texts

// Loads the locale library that lies beside this one, unless that has been done.
void load_page_texts();

QString to_qstring(const page_text& text);

} // namespace pellory

#pragma once

#include "download/tasks/naming/name_sources.h"
#include "download/tasks/progress/cfgdata_info.h"
#include "download/tasks/records/task_information.h"
#include "download/tasks/records/task_parameters.h"

#include <array>
#include <cstdint>
#include <string>
#include <string_view>

namespace ferrant {

// Chooses the name of a download: before its files are created, and again when it is finished. The name comes
// from the caller or the sources, and its extension from the origin, the hub, the file's first bytes or the
// first source that delivered. Whatever these say, the result is a name inside the task's folder that the
// disk can hold. The namer changes no file. Frame thread only.
class file_namer {
public:
    // All four must outlive the namer.
    file_namer(const task_parameters& parameters, task_information& info, cfgdata_info& record,
               const name_sources& sources);

    // Notes the extension of the source that delivers a write, until one is known. Call it for every write.
    void note_first_source(std::string_view url);
    // Collects the first bytes of the file and detects its type from them. Ignores a write that has none.
    void sniff_header(range written, const void* bytes);

    // Sets the name in the file information. It may still be taken in the folder.
    void choose_file_name(bool created_by_cid);
    // Numbers the name in the file information if it is taken in the folder. A forced name follows.
    void make_name_unique();
    // Returns the name that a finished file, now called `name`, must get: the same, or one that is free in
    // the folder. The caller renames the file and stores the result in the file information.
    std::string final_name(const std::string& name);

private:
    // The rule that changed the extension last. Lower ones are more reliable.
    enum class extension_source { origin = 1, hub, magic_bytes, first_source, none };

    static constexpr std::size_t header_size = 16;

    std::string name_before_type(bool created_by_cid) const;
    std::string name_from_sources(const std::string& current, bool created_by_cid) const;
    std::string apply_name_candidate(const std::string& current, const std::string& candidate) const;
    std::string fix_extension(const std::string& name);
    std::optional<name_source> origin() const;
    std::string hub_extension() const;
    std::string forced_name() const;

    const task_parameters& parameters_;
    task_information& info_;
    cfgdata_info& record_;
    const name_sources& sources_;
    const std::uint64_t small_filesize_; // a picture does not name a file of this size or more

    std::string magic_extension_;
    std::string first_source_extension_;
    extension_source extension_source_ = extension_source::none;
    std::array<std::uint8_t, header_size> header_{};
    range_queue header_missing_;
};

} // namespace ferrant

/*
 * Builds a download's name in layers: a base name is picked, its extension is corrected, and the
 * result is cut to a length the disk can hold. While data arrives, each write may add evidence
 * about the type, namely the delivering source's extension and the first bytes, which later calls
 * of fix_extension weigh against the origin and the hub. choose_file_name comes first and
 * make_name_unique then works on the name it stored; final_name repeats the decision with what the
 * download has taught. A forced name in the record overrides all of this, and the record is
 * updated whenever that name gets a number.
 */
#include "download/tasks/naming/file_namer.h"

#include "download/tasks/naming/safe_name.h"
#include "download/tasks/naming/source_choice.h"
#include "platform/text/text.h"
#include "plugin_support/base/assertion.h"
#include "plugin_support/files/file_types.h"
#include "plugin_support/files/temp_filename.h"
#include "plugin_support/host_access/back_agent.h"
#include "plugin_support/host_access/setting.h"

#include <cstring>

namespace ferrant {
namespace {

using plugin_support::get_file_ext_lower;
using plugin_support::is_back_agent_listed_ext;

// Names from the store pass through here before they are compared or used, so the rest of the code
// can assume that they hold no separators.
name_source sanitized(name_source source) {
    source.file_name = sanitize_name(source.file_name);
    source.url_file_name = sanitize_name(source.url_file_name);
    return source;
}

bool has_known_extension(std::string_view name) {
    return plugin_support::is_known_file_ext(get_file_ext_lower(name));
}

// Returns the name ending in the extension. This takes the place of a known extension, and follows any other.
std::string with_extension(const std::string& name, const std::string& extension) {
    constexpr std::size_t max_length = 200; // a longer one might not survive fit_name
    // The comparison ignores the case of the name's extension, so "A.MP4" stays as it is for
    // "mp4". If "avi" is a known extension and "v2" is not, "mp4" turns "film.avi" into "film.mp4"
    // but "film.v2" into "film.v2.mp4".
    if (extension.empty() || extension.size() > max_length || extension == get_file_ext_lower(name))
        return name;
    return (has_known_extension(name) ? plugin_support::strip_file_ext(name) : name) + '.' + extension;
}

std::uint64_t read_small_filesize() {
    const std::int32_t kib = plugin_support::module_setting.get_int("p2sp_task", "small_filesize", 10240);
    // Widening comes before the multiplication, which could overflow 32 bits. The default of 10240
    // KiB gives 10,485,760 bytes; a negative setting becomes a huge limit.
    return std::uint64_t{static_cast<std::uint32_t>(kib)} * 1024;
}

} // namespace

file_namer::file_namer(const task_parameters& parameters, task_information& info, cfgdata_info& record,
                       const name_sources& sources)
    : parameters_(parameters), info_(info), record_(record), sources_(sources),
      small_filesize_(read_small_filesize()) {}

void file_namer::note_first_source(std::string_view url) {
    // A source that is unknown or has no extension leaves this empty, so the next write tries
    // again.
    if (!first_source_extension_.empty()) return;
    if (const auto source = sources_.find(url))
        first_source_extension_ = get_file_ext_lower(sanitize_name(source->file_name));
}

void file_namer::sniff_header(range written, const void* bytes) {
    constexpr range header(0, header_size);
    const range part = range::intersection(written, header);
    if (part.length() == 0) return;
    if (header_missing_.ranges().empty()) header_missing_.assign_range(header); // it is written anew
    // The header starts at 0, so an overlap starts where the write does and `bytes` needs no
    // offset. A write of 100 bytes at position 10 supplies the 6 bytes from 10 to 15.
    std::memcpy(header_.data() + part.pos(), bytes, part.length());
    header_missing_.remove_range(part);
    // Detection waits for all 16 bytes, in whatever order they arrive, so a shorter file never
    // gets a type from its content.
    if (header_missing_.ranges().empty())
        plugin_support::detect_file_type(header_.size(), header_.data(), magic_extension_);
}

void file_namer::choose_file_name(bool created_by_cid) {
    file_information& file = *info_.file_info_ptr();
    if (const std::string forced = forced_name(); !forced.empty()) {
        file.set_file_name(forced);
    } else if (parameters_.keeps_caller_name()) {
        vorhelm_assert(file.get_file_name() != "");
        file.set_file_name(fit_name(file.get_file_name()));
    } else {
        // The cut comes last because a corrected extension can make the name longer.
        file.set_file_name(fit_name(fix_extension(name_before_type(created_by_cid))));
    }
}

void file_namer::make_name_unique() {
    file_information& file = *info_.file_info_ptr();
    const std::string wanted = file.get_file_name();
    const std::string name = free_name(file.get_folder(), wanted, parameters_.uses_temp_suffix);
    // Without this, the next call that reads the forced name would return to the one that is
    // taken, and final_name would see a difference and rename the file.
    if (wanted == forced_name()) record_.forced_name = name;
    file.set_file_name(name);
}

std::string file_namer::final_name(const std::string& name) {
    const std::string forced = forced_name();
    std::string wanted = name;
    if (!forced.empty()) {
        wanted = forced;
    } else if (!parameters_.keeps_caller_name()) {
        const std::string alternative = sanitize_name(record_.alternative_name);
        if (!alternative.empty()) wanted = with_extension(alternative, get_file_ext_lower(name));
        // Only the extension of this result is used. With the alternative name "Holiday", a file
        // called "film.avi" and a detected "mp4", the name becomes "Holiday.avi" and then
        // "Holiday.mp4", provided that "avi" is a known extension.
        const std::string fixed = fix_extension(info_.file_info_ptr()->get_file_name());
        wanted = with_extension(wanted, get_file_ext_lower(fixed));
    }
    // The name on the disk has been cut, so the wanted one is cut before they are compared. Going
    // on with an unchanged name would find the file itself in the way and number it.
    if (fit_name(wanted) == name) return name;

    const std::string unique = free_name(info_.file_info_ptr()->get_folder(), wanted, true);
    if (!forced.empty()) record_.forced_name = unique;
    return unique;
}

// Returns the name that the caller and the sources give, before the type of the content corrects it.
std::string file_namer::name_before_type(bool created_by_cid) const {
    const std::string current = info_.file_info_ptr()->get_file_name();
    const auto source = origin();
    const std::string origin_extension = source ? get_file_ext_lower(source->file_name) : "";

    if (const std::string alternative = sanitize_name(record_.alternative_name); !alternative.empty()) {
        // Otherwise the file gets the alternative name only when it is finished.
        const std::string extended = with_extension(alternative, origin_extension);
        // With an origin file "x.mp4", the alternative "Holiday" becomes "Holiday.mp4" at once,
        // whereas "Holiday.mp4" leaves the current name in place until final_name.
        return !has_known_extension(alternative) && extended != alternative ? extended : current;
    }
    // A current name is kept here whatever the sources are called; at most it gains an extension,
    // the origin's before the hub's.
    if (created_by_cid && !current.empty()) {
        if (has_known_extension(current)) return current;
        return with_extension(current, origin_extension.empty() ? hub_extension() : origin_extension);
    }
    return apply_name_candidate(current, name_from_sources(current, created_by_cid));
}

std::string file_namer::name_from_sources(const std::string& current, bool created_by_cid) const {
    const auto source = origin();
    if (!parameters_.name_from_sources || !source) return current;
    if (parameters_.mode == resource_mode::origin_only) return source->file_name;

    std::vector<name_source> others = sources_.others();
    for (name_source& other : others) other = sanitized(std::move(other));
    const bool is_large = info_.file_info_ptr()->get_file_size() >= small_filesize_;
    const std::string choice =
        choose_source_name(*source, others, {.created_by_cid = created_by_cid, .avoid_pictures = is_large});
    debug_assert(choice.find_first_of("\\/") == choice.npos);
    // Another name is worth taking only for another extension: "b.mp4" does not replace "a.mp4".
    // An empty choice can get through, and apply_name_candidate then falls back to the current
    // name.
    return get_file_ext_lower(choice) != get_file_ext_lower(current) ? choice : current;
}

// A name that the caller gave takes only the candidate's extension.
std::string file_namer::apply_name_candidate(const std::string& current, const std::string& candidate) const {
    if (candidate.empty()) return current;
    return parameters_.is_name_given ? with_extension(current, get_file_ext_lower(candidate)) : candidate;
}

// Tries the rules from the most to the least reliable, and the first that has something to say
// decides. The rule behind a change is remembered across calls, so a later call with weaker
// evidence does not undo it.
std::string file_namer::fix_extension(const std::string& name) {
    const auto source = origin();
    if (!source) return name;
    const auto change = [&](const std::string& extension, extension_source by) {
        if (extension.empty() || extension == get_file_ext_lower(name)) return name;
        extension_source_ = by;
        return with_extension(name, extension);
    };

    // With a query, the URL's name is probably that of a script.
    const std::string origin_extension = get_file_ext_lower(source->file_name);
    // A size of 0 means that the origin has not answered, so its name may merely come from a URL.
    if (source->size != 0 && !origin_extension.empty() && !source->url_has_query) {
        extension_source_ = extension_source::origin;
        return with_extension(name, origin_extension);
    }
    if (const std::string hub = hub_extension(); !hub.empty()) return change(hub, extension_source::hub);
    const bool is_listed = is_back_agent_listed_ext(name);
    if (!magic_extension_.empty()) {
        // A listed extension that the origin or the hub set (1 or 2) withstands the magic bytes
        // (3). One that no rule has changed (5) does not.
        const bool is_settled = is_listed && extension_source_ < extension_source::magic_bytes;
        return is_settled ? name : change(magic_extension_, extension_source::magic_bytes);
    }
    return is_listed ? name : change(first_source_extension_, extension_source::first_source);
}

std::optional<name_source> file_namer::origin() const {
    auto source = sources_.origin();
    return source ? std::optional(sanitized(std::move(*source))) : std::nullopt;
}

std::string file_namer::hub_extension() const {
    // Lower case is needed because the result is compared with extensions from get_file_ext_lower.
    return platform::to_lower(sanitize_name(info_.hub_file_extension));
}

std::string file_namer::forced_name() const {
    // The record can come from a progress file, so its text is cleaned and cut at each use. An
    // empty result means that no name is forced.
    return fit_name(sanitize_name(record_.forced_name));
}

} // namespace ferrant

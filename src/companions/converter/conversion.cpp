#include "companions/converter/conversion.h"

#include "companions/converter/control_file.h"
#include "companions/converter/xml.h"
#include "platform/error.h"
#include "platform/files/directory.h"
#include "platform/files/file.h"
#include "platform/files/path.h"
#include "platform/files/whole_file.h"
#include "platform/text/text.h"

#include <algorithm>
#include <cstdlib>
#include <filesystem>
#include <iostream>
#include <limits>
#include <optional>
#include <set>

namespace tarnwick {
namespace {

// Returns the path in the form that the platform layer takes, or an empty text, which no call accepts.
std::string system_path(const std::string& native) {
    std::error_code failure;
    return platform::from_native_path(std::filesystem::absolute(native, failure).native()).value_or("");
}

void report_failure(const std::string& path, std::string_view reason) {
    std::cerr << path << ": " << reason << '\n';
}

// Parses a file's content. If that fails, prints where and why.
std::optional<xml_document> parse(const std::string& path, std::string_view content,
                                  const std::string& root_name) {
    try {
        return xml_document(content, root_name);
    } catch (const xml_error& error) {
        std::cout << "XML Parsing error inside file '" << path << "'.\n"
                  << error.text << "\nAt line " << error.line << ", column " << error.column << ".\n";
        if (error.wrong_root) std::cout << "First Tag should be '" << root_name << "'.\n";
        return std::nullopt;
    }
}

std::optional<xml_document> read_task_xml(const std::string& path, const std::string& root_name) {
    const auto content = platform::read_whole_file(system_path(path));
    if (!content) {
        std::cout << path << "文件不存在!\n";
        return std::nullopt;
    }
    auto document = parse(path, *content, root_name);
    if (!document) std::cout << "xml node is empty\n";
    return document;
}

// Returns the number that the text begins with, within 32 bits, or 0 if there is none.
std::int32_t to_number(const std::string& text) {
    using limits = std::numeric_limits<std::int32_t>;
    return static_cast<std::int32_t>(
        std::clamp<long>(std::strtol(text.c_str(), nullptr, 10), limits::min(), limits::max()));
}

// These two write an attribute's value. A missing one leaves the record's initial value.
void write_number(CQxPersist& file, record id, const xml_element& element, std::string_view attribute) {
    const std::string* const text = element.attribute(attribute);
    file.set_number(id, text ? static_cast<std::uint32_t>(to_number(*text)) : file.number(id));
}

void write_text(CQxPersist& file, record id, const xml_element& element, std::string_view attribute) {
    const std::string* const text = element.attribute(attribute);
    file.set_text(id, text ? *text : file.text(id));
}

// Returns the content of a task's control file, or nullopt if its XML files are missing or damaged. `task` is
// the path that their names begin with. The order of the records is part of the format.
std::optional<std::string> control_file_of(const std::string& task) {
    const auto description = read_task_xml(task + ".qdx-150.xml", "qdxdoc");
    if (!description) return std::nullopt;
    const xml_element& doc = description->root();
    const bool hidden = task.find("tamhidden") != task.npos;
    const xml_element* const bitfield = doc.child("bitfield");

    CQxPersist file;
    write_number(file, record::status, doc, "status");
    write_number(file, record::priority, doc, "priority");
    write_number(file, record::parameter_folder, doc, "paramdir");
    write_number(file, record::peers_count, doc, "peers_count");
    write_number(file, record::seeds_count, doc, "seeds_count");
    write_text(file, record::file_path, doc, "filepath");
    file.set_number(record::hidden_flag, hidden ? 2 : 0);
    file.set_bitfield(bitfield ? bitfield->text : "");

    const auto meta = read_task_xml(task + ".qdx-m150.xml", "qdxmeta");
    if (!meta) return std::nullopt;
    write_number(file, record::protocol, meta->root(), "protocol");
    write_text(file, record::url, meta->root(), "url");
    return file.content();
}

// Returns true if a task has no control file yet. One that cannot be read is left alone.
bool is_unconverted(const std::string& control_file) {
    if (platform::open_file(system_path(control_file), {.share = platform::share_all})) return false;
    const std::uint32_t error = platform::last_error();
    if (platform::means_missing(error)) return true;
    report_failure(control_file, platform::error_message(error));
    return false;
}

void convert_task(const std::string& task) {
    const std::string control_file = task + ".dat";
    if (!is_unconverted(control_file)) return;
    try {
        const auto content = control_file_of(task);
        if (content && !platform::create_whole_file(system_path(control_file), *content))
            report_failure(control_file, platform::error_message(platform::last_error()));
    } catch (const control_file_error& failure) {
        report_failure(control_file, failure.what());
    }
}

// Returns the names of the listed tasks, or nullopt if the list has no such part.
std::optional<std::multiset<std::string>> listed_tasks(const xml_element& root) {
    const xml_element* const reference = root.child("ref");
    const xml_element* const sources = reference ? reference->child("m_sourcelist") : nullptr;
    const xml_element* const count = sources ? sources->child("count") : nullptr;
    if (!count) return std::nullopt;

    std::multiset<std::string> names;
    std::int32_t remaining = to_number(count->text);
    for (const xml_element* const item : sources->children) {
        if (!platform::equal_ignoring_case(item->name, "item")) continue;
        if (remaining-- <= 0) break;
        constexpr std::size_t extension_length = 4; // in characters
        const std::u16string file_name = platform::to_utf16(item->text);
        if (file_name.size() >= extension_length)
            names.insert(platform::to_utf8(
                std::u16string_view(file_name).substr(0, file_name.size() - extension_length)));
    }
    return names;
}

// Returns the names of the tasks that have a meta file.
std::vector<std::string> tasks_with_meta_file(const std::string& control_folder) {
    const std::string pattern = system_path(control_folder + "*m150.xml");
    const std::size_t name = pattern.rfind('\\') + 1;
    std::vector<std::string> tasks;
    const auto files = platform::list_directory(pattern.substr(0, name), pattern.substr(name));
    if (!files) return tasks;
    for (const platform::directory_entry& file : *files) {
        std::string_view task = file.name;
        for (int extensions = 0; extensions < 2; ++extensions) task = task.substr(0, task.rfind('.'));
        tasks.emplace_back(task);
    }
    return tasks;
}

} // namespace

void convert_tasks(const std::string& control_folder) {
    const std::string list_path = control_folder + "task.xml";
    const auto content = platform::read_whole_file(system_path(list_path));
    if (!content) {
        std::cout << "the control path param is wrong or task xml does no exist\n";
        return;
    }
    const auto list = parse(list_path, *content, "boost_serialization");
    if (!list) {
        std::cout << "parse the total xml node error\n";
        return;
    }
    auto unconverted = listed_tasks(list->root());
    if (!unconverted) {
        std::cout << "xml node is empty\n";
        return;
    }
    for (const std::string& name : tasks_with_meta_file(control_folder)) {
        const auto listed = unconverted->find(name);
        if (listed == unconverted->end()) continue;
        unconverted->erase(listed);
        convert_task(control_folder + name);
    }
}

} // namespace tarnwick

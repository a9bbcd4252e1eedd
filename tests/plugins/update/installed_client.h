#pragma once

#include "client/shell/stand_in_program.h"
#include "platform/settings/profile.h"
#include "support/fixed_settings.h"
#include "support/running_program.h"

#include <gtest/gtest.h>

// The program of client/, in a folder with blanks in its name. The updater beside it is a script, which
// usually reports its arguments.
class installed_client {
public:
    explicit installed_client(const std::string& script = "report \"$@\"") : updater("updater", script) {
        const std::filesystem::path built = std::filesystem::read_symlink("/proc/self/exe").parent_path();
        create_directory(program_folder);
        for (const char* const file :
             {"update_client", "Quorel.dll"}) // they look for others beside themselves
            copy_file(built / file, program_folder / file);
        for (const char* const file : {"Pindrel.dll", "framework.dll", "libplatform.so", "Yemmet.dll",
                                       "Ferrant.dll", "Wendle.dll", "Brundle.dll", "Sibbet.dll"})
            if (exists(built / file)) create_symlink(built / file, program_folder / file);
        std::ofstream(updater_file) << "#!/bin/sh\nexec updater \"$@\"\n";
        permissions(updater_file, std::filesystem::perms::owner_all);
        create_directories(settings_file.parent_path());
        if (mkfifo(input.c_str(), 0600) != 0) std::abort();
    }

    // Sets a value of "settings.ini", or returns it.
    void store(std::string_view section, std::string_view key, std::string_view value) const {
        EXPECT_TRUE(platform::write_profile(stored_, section, key, value));
    }
    std::string stored(std::string_view section, std::string_view key) const {
        return platform::read_profile(stored_, section, key).value_or("(none)");
    }

    // Returns the report of an updater that gets the usual paths among these arguments.
    std::string report(const std::string& first, const std::string& mode,
                       const std::string& last = {}) const {
        return first + "[-applocation][" + (program_folder / "update_client").native() + "][-mode]" + mode +
               "[-settingsfile][" + settings_file.native() + ']' + last;
    }

private:
    const scratch_folder folder_;
    const std::string stored_ = folder_.path("Norvek Network\\Norvek\\settings.ini");

public:
    const std::string program_settings = folder_.path("the program\\i18n_config.ini");
    const stand_in_program updater;
    const std::filesystem::path data_folder = folder_.native();
    const std::filesystem::path program_folder = data_folder / "the program";
    const std::filesystem::path updater_file = program_folder / "Vantrel.exe";
    const std::filesystem::path settings_file = data_folder / "Norvek Network/Norvek/settings.ini";
    const std::filesystem::path input = data_folder / "input";
};

// One run of that program.
class client_run {
public:
    // Returns when the update control is loaded.
    explicit client_run(const installed_client& installed, const setting_values& settings = {})
        : program_(command_line(installed, settings)), input_(installed.input) {
        for (std::string line; (line = program_.find_line("")) != "runs\n" && !line.empty();) output_ += line;
    }

    // Gives the program a line of input.
    void say(const std::string& command) { input_ << command << std::endl; }
    // Lets the program end in order. Returns all that it has printed.
    std::string end() {
        say("end");
        for (std::string line; !(line = program_.find_line("")).empty();) output_ += line;
        return output_;
    }

private:
    // With "<>" the program starts although nobody has opened the other end of the pipe yet.
    static std::string command_line(const installed_client& installed, const setting_values& settings) {
        for (const auto& [name, value] : settings) {
            const std::size_t slash = name.find('/');
            EXPECT_TRUE(platform::write_profile(installed.program_settings, name.substr(0, slash) + "_i",
                                                name.substr(slash + 1) + "_o", value));
        }
        return "env XDG_CONFIG_HOME='" + installed.data_folder.native() + "' '" +
               (installed.program_folder / "update_client").native() + "' <>'" + installed.input.native() +
               "'";
    }

    running_program program_;
    std::ofstream input_;
    std::string output_;
};

#include "download/tasks/correction/correction_player.h"

namespace ferrant {
namespace {

// What it posts to itself, beside the messages of pipes and files.
enum player_message : std::uint32_t { message_dispatch = 1000, message_server_dies };

com_ptr<server_resource> make_resource(std::size_t number) {
    plugin_support::url_record url;
    plugin_support::parse_url(number == 0 ? std::string(played_task::origin_url)
                                          : "http://user:secret@mirror.example/" + std::to_string(number),
                              url);
    return platform::make_object<server_resource>(url, plugin_support::url_record(), number == 0);
}

} // namespace

correction_player::correction_player(const correction_plan& plan, const played_content& content)
    : plan_(plan), content_(content),
      store_({task_.info.resources, task_.parameters.resources, pipes_, this}, make_resource(0)),
      dispatcher_(platform::make_object<played_dispatcher>(
          corrector_, files_,
          plan.opens_pipes ? [this](IResource& resource) { return make_pipe(resource); }
                           : played_dispatcher::pipe_factory(),
          random_)) {
    for (std::size_t i = 1; i < plan_.servers.size(); ++i) store_.add(make_resource(i));
    if (plan_.continued) {
        task_.parameters.is_continued_task = true;
        if (files_.open_continued_task() != no_task_error) {
            finish(ending::failed);
            return;
        }
        files_.new_bcid_operation();
        for (const com_ptr<server_resource>& each : store_.resources())
            if (!is_in_use(*each)) each->Abandon();
    }
    files_.set_hub_done();
    if (task_.parameters.mode == resource_mode::all_sources) {
        files_.set_known_size(plan_.size);
        files_.set_block_size(plan_.size);
        files_.apply_hub_bcids(plan_.gcid_level, content_.bcids(plan_.size), calc_block_size(plan_.size));
    }
    corrector_.set_dispatcher(&bridge_);
    store_.set_dispatcher(dispatcher_.get());
}

correction_player::~correction_player() {
    finish(end_);
    close();
}

// A continued task goes on with the source that it had settled on.
bool correction_player::is_in_use(const server_resource& resource) {
    switch (task_.parameters.mode) {
    case resource_mode::origin_only: return resource.url().to_string() == files_.record().origin_url;
    case resource_mode::single_mirror: return resource.url().to_string() == files_.record().other_url;
    default: return true;
    }
}

void correction_player::finish(ending how) {
    end_ = how;
    corrector_.set_dispatcher(nullptr);
    dispatcher_->remove_all();
    store_.set_dispatcher(nullptr);
    files_.close_files();
}

void correction_player::tick() {
    if (end_ != ending::none) return;
    if (!resource(0).is_active() &&
        corrector_.get_origin_test() == correct_error_manager::origin_test::running)
        corrector_.reset_held_entries();
    if (!corrector_.can_continue() || (store_.all_failed() && !task_.info.file_info_ptr()->is_complete()))
        return finish(ending::failed);
    dispatcher_->dispatch();
}

std::optional<std::size_t> correction_player::settled_on() const {
    if (task_.parameters.mode == resource_mode::all_sources) return std::nullopt;
    const auto& resources = store_.resources();
    return std::ranges::find_if(resources, [](const auto& resource) { return resource->is_active(); }) -
           resources.begin();
}

std::string correction_player::describe() const {
    std::string text = "level " + std::to_string(plan_.gcid_level) + ", " + std::to_string(received_bytes()) +
                       " of " + std::to_string(plan_.size) + " bytes, verdicts";
    for (const verdict given : verdicts_) text += ' ' + std::to_string(static_cast<int>(given));
    text += "; correcting " + range_queue(corrector_.get_correcting_ranges()).to_short_string();
    for (std::size_t i = 0; i < plan_.servers.size(); ++i) {
        text += "\n  server " + std::to_string(i) + (store_.resources()[i]->is_active() ? "" : " (failed)") +
                (plan_.servers[i].wavers ? " wavers in" : " is wrong in");
        for (const std::uint32_t block : plan_.servers[i].wrong_blocks) text += ' ' + std::to_string(block);
    }
    return text;
}

void correction_player::offer_resources(const std::vector<com_ptr<IResource>>& resources) {
    for (const com_ptr<IResource>& resource : resources) dispatcher_->AbandonResource(resource.get());
}

com_ptr<server_pipe> correction_player::make_pipe(IResource& resource) {
    const com_ptr<server_resource> stored(static_cast<server_resource*>(&resource));
    const auto number =
        static_cast<std::size_t>(std::ranges::find(store_.resources(), stored) - store_.resources().begin());
    return platform::make_object<played_server_pipe>(stored, plan_.size,
                                                     [this, number](range r) { return read(number, r); });
}

std::string correction_player::read(std::size_t server, range wanted) {
    const lying_server& from = plan_.servers[server];
    if (from.dies_after && resource(server).received_bytes() >= *from.dies_after) {
        post_message(message_server_dies, 0, static_cast<std::intptr_t>(server));
        return {};
    }
    return version_of(server, {wanted.pos(), std::min(wanted.length(), 1 + random_() % 100'000)});
}

std::string correction_player::version_of(std::size_t server, range piece) {
    const lying_server& from = plan_.servers[server];
    const char number = from.wavers ? static_cast<char>(1 + random_() % 255) : static_cast<char>(server + 1);
    return read_from(from, number, content_, piece, calc_block_size(plan_.size));
}

void correction_player::write(std::size_t server, range r) {
    files_.write({r, version_of(server, r).data()}, resource(server).text());
}

void correction_player::on_message(std::uint32_t type, std::intptr_t object, std::intptr_t argument) {
    switch (type) {
    case message_get_output:
        *reinterpret_cast<IDataOutput**>(object) = com_ptr<IDataOutput>(&files_).detach();
        break;
    case message_pipe_size: reinterpret_cast<pipe_size_record*>(object)->pipe->start_reading(); break;
    case message_bytes_received:
        if (reinterpret_cast<server_pipe*>(object)->ranges().ranges().empty())
            post_message(message_dispatch, 0, 0);
        return;
    case message_dispatch: dispatcher_->dispatch(); break;
    case message_server_dies: store_.withdraw(resource(static_cast<std::size_t>(argument)).text()); break;
    case message_resource_failed:
        if (end_ == ending::none && !resource(0).is_active()) act_on(corrector_.check_held_entries());
        break;
    }
    free_pipe_message(type, object);
}

void correction_player::on_file_message(const engine_message& message) {
    if (end_ != ending::none) return;
    switch (message.type) {
    case message_file_result:
        if (message.argument != no_task_error) finish(ending::failed);
        break;
    case message_blocks_checked: act_on(corrector_.on_error_blocks(message.checks).result); break;
    case message_origin_status:
        corrector_.set_origin_status(static_cast<std::int32_t>(message.object));
        files_.set_origin_url("");
        break;
    case message_complete:
        if (files_.is_complete()) finish(files_.finish_files() ? ending::completed : ending::failed);
        break;
    }
}

void correction_player::act_on(verdict given) {
    if (given == verdict::nothing) return;
    verdicts_.push_back(given);
    if (given == verdict::testing_origin) files_.set_origin_url(resource(0).text());
    if (given == verdict::using_origin_only) task_.parameters.mode = resource_mode::origin_only;
    if (given == verdict::using_mirror_only) task_.parameters.mode = resource_mode::single_mirror;
    if (given == verdict::hopeless) finish(ending::failed);
}

} // namespace ferrant

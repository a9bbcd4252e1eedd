/*
 * Hands out the readers through which the client and the peers get at a run's data, and keeps them
 * in step as the files change. An input that was never asked for is not made by the update
 * methods.
 */
#include "download/tasks/engine/task_inputs.h"

namespace ferrant {

com_ptr<IDataInput> task_inputs::for_client() {
    if (!client_input_)
        client_input_ = com_ptr<CDataInput4Rix>::attach(new CDataInput4Rix(files_.get_read_buffer().get()));
    return client_input_;
}

com_ptr<IDataInput> task_inputs::for_peers() {
    if (!peer_input_)
        peer_input_ = com_ptr<data_input_for_p2p>::attach(
            new data_input_for_p2p(*files_.get_read_buffer(), files_.get_verified_ranges()));
    return peer_input_;
}

void task_inputs::on_blocks_checked() {
    if (peer_input_) peer_input_->update_verified(files_.get_verified_ranges());
}

void task_inputs::on_files_reset() {
    // Only this reference is dropped; the next call of for_peers makes an input over the new
    // buffer.
    peer_input_ = nullptr;
    if (client_input_) client_input_->set_read_buffer(files_.get_read_buffer().get());
}

void task_inputs::on_files_finished(const file_information& file) {
    if (!client_input_) return;
    const com_ptr<read_buffer> buffer = files_.get_read_buffer(true);
    const range whole(0, file.get_file_size());
    // The finished file is opened as one unit: for 1000 bytes, a range from 0 with length 1000.
    buffer->open_unit(file.get_full_path(), whole.length(), whole, unit_access::read_only);
    client_input_->set_read_buffer(buffer.get());
}

void task_inputs::release() {
    client_input_ = nullptr;
    peer_input_ = nullptr;
}

} // namespace ferrant

#pragma once

#include "download/tasks/data_file/data_file_manager.h"
#include "download/tasks/data_file/data_inputs.h"

namespace ferrant {

// The two data inputs of one run, each made when it is first asked for. Those who hold one may keep it after
// the run.
class task_inputs {
public:
    explicit task_inputs(data_file_manager& files) : files_(files) {}

    com_ptr<IDataInput> for_client();
    com_ptr<IDataInput> for_peers();

    void on_blocks_checked();
    // The client's input follows the new read buffer; that of the peers stays with the old one.
    void on_files_reset();
    // Lets the client's input read the file under its final name.
    void on_files_finished(const file_information& file);
    void release();

private:
    data_file_manager& files_;
    com_ptr<CDataInput4Rix> client_input_;
    com_ptr<data_input_for_p2p> peer_input_;
};

} // namespace ferrant

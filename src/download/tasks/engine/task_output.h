#pragma once

#include "interfaces/cache/data_output.h"
#include "plugin_support/com/unknown_base.h"

namespace ferrant {

// The output of one run, as its pipes and the task's client get it. They may keep it for longer than the task
// lives and release it on any thread, so it only borrows the data file manager. Once detached, it drops what
// is written and is never blocked.
class task_output final : public plugin_support::counted<plugin_support::CUnknownMultiThread, IDataOutput> {
public:
    explicit task_output(IDataOutput& files) : counted("task_output"), files_(&files) {}

    void detach() { files_ = nullptr; }

    HRESULT Advise(IDataOutputEvents* sink) override { return files_ ? files_->Advise(sink) : S_OK; }
    HRESULT Unadvise(IDataOutputEvents* sink) override { return files_ ? files_->Unadvise(sink) : S_OK; }
    HRESULT Write(std::uint64_t position, std::uint64_t length, const void* data, tagSTRING url) override {
        return files_ ? files_->Write(position, length, data, url) : S_OK;
    }
    std::int32_t IsBlocked() override { return files_ ? files_->IsBlocked() : 0; }
    HRESULT GetPath(IStringSetter* path) override { return files_ ? files_->GetPath(path) : E_FAIL; }

private:
    IDataOutput* files_;
};

} // namespace ferrant

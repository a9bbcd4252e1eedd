#pragma once

#include "interfaces/cache/data_output.h"
#include "interfaces/com/com_ptr.h"
#include "platform/com/com_object.h"

namespace ferrant {

// A part of a caller's output that begins at `start`.
class p2sp_data_output_imp final : public platform::com_object<IDataOutput> {
public:
    p2sp_data_output_imp(com_ptr<IDataOutput> output, std::uint64_t start)
        : output_(std::move(output)), start_(start) {}

    HRESULT Advise(IDataOutputEvents* sink) override { return output_->Advise(sink); }
    HRESULT Unadvise(IDataOutputEvents* sink) override { return output_->Unadvise(sink); }
    HRESULT Write(std::uint64_t position, std::uint64_t length, const void* data, tagSTRING url) override {
        if (length == 0) return S_OK; // it would stand for an empty file
        return output_->Write(start_ + position, length, data, url);
    }
    std::int32_t IsBlocked() override { return output_->IsBlocked(); }
    HRESULT GetPath(IStringSetter* path) override { return output_->GetPath(path); }

private:
    const com_ptr<IDataOutput> output_;
    const std::uint64_t start_;
};

} // namespace ferrant

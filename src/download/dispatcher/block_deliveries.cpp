#include "download/dispatcher/block_deliveries.h"

#include "plugin_support/com/unknown_base.h"

namespace wendle {

using plugin_support::range;

namespace {

class deliveries_setter final
    : public plugin_support::counted<plugin_support::CUnknownSingleThread, ICorrectProcessInfoSetter> {
public:
    deliveries_setter() : counted("deliveries_setter") {}

    HRESULT AddInfo(tagSTRING url, std::uint32_t count, const range* ranges) override {
        return platform::catch_bad_alloc([&] {
            deliveries.push_back(
                {std::string(url.view()), plugin_support::range_list(ranges, ranges + count)});
        });
    }

    std::vector<delivery> deliveries;
};

} // namespace

std::vector<delivery> get_deliveries(IErrorCorrect& task, range block) {
    deliveries_setter setter;
    task.GetCorrectProcessInfo(block.pos(), block.length(), &setter);
    return std::move(setter.deliveries);
}

} // namespace wendle

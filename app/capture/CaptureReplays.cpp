#include "app/capture/CaptureReplays.h"

#include "app/shell/Shell.h"
#include "app/shell/Text.h"
#include "app/storage/DateText.h"
#include "app/storage/Scan.h"

CaptureReplays::CaptureReplays(std::function<void(const std::filesystem::path&)> chosen) : FormScreen("Replay a Scan") {
    work("", [] {
        auto scans = Scan::loadAllScans();
        std::erase_if(scans, [](const auto& scan) { return !scan->hasDepthForAllFrames(); });
        return scans;
    }, [this, chosen = std::move(chosen)](const std::vector<std::shared_ptr<Scan>>& scans) {
        form()->section(scans.empty() ? "No scan has depth images yet. Record one first." : "Its pictures and depth images take the sensor's place.");
        for (const auto& scan : scans) {
            const QString when = text(relativeDate(scan->creationDate)), name = text(scan->shownName());
            const QString title = name == when ? when : name + " · " + when;
            form()->link(title, [chosen, folder = scan->url] {
                Shell::get().dismiss();
                chosen(folder);
            });
        }
    });
}

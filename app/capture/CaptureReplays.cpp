#include "app/capture/CaptureReplays.h"

#include "app/shell/Shell.h"
#include "app/storage/Scan.h"

#include <QDateTime>
#include <QLocale>

#include <chrono>

CaptureReplays::CaptureReplays(std::function<void(const std::filesystem::path&)> chosen) : FormScreen("Replay a Scan") {
    work("", [] {
        auto scans = Scan::loadAllScans();
        std::erase_if(scans, [](const auto& scan) { return !scan->hasDepthForAllFrames(); });
        return scans;
    }, [this, chosen = std::move(chosen)](const std::vector<std::shared_ptr<Scan>>& scans) {
        form()->section(scans.empty() ? "No scan has depth images yet. Record one first." : "Its pictures and depth images take the sensor's place.");
        for (const auto& scan : scans) {
            const auto date = QDateTime::fromSecsSinceEpoch(std::chrono::system_clock::to_time_t(scan->creationDate));
            const QString when = QLocale::c().toString(date, "d MMM yyyy, HH:mm");
            const QString title = scan->scanInfo && scan->scanInfo->title ? QString::fromStdString(*scan->scanInfo->title) + " · " + when : when;
            form()->link(title, [chosen, folder = scan->url] {
                Shell::get().dismiss();
                chosen(folder);
            });
        }
    });
}

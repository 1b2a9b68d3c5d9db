#include "tests/app/ScanFolders.h"

#include "app/shell/CellText.h"
#include "app/shell/Thumbnails.h"
#include "app/viewer/ScanImagesViewController.h"
#include "core/base/OutputFile.h"

#include <QUrl>

#include <gtest/gtest.h>
#include <sys/resource.h>
#include <sys/stat.h>

namespace fs = std::filesystem;

namespace {
QImage shown(const QString& address, QSize size) {
    const QString provider = "image://scan/", decoded = QUrl(address).toString();   // as Qt hands it over
    EXPECT_TRUE(decoded.startsWith(provider)) << address.toStdString();
    return Thumbnails().requestImage(decoded.mid(provider.size()), nullptr, size);
}
}

TEST(Thumbnails, ScanImagesAreWholeAndTheScansOwn) {
    clearDocuments();
    const fs::path made = saveSmallScan("Chair")->url, folder = made.parent_path() / "Küche 100%41 #1?";
    fs::rename(made, folder);
    const auto scan = Scan::init(folder);
    const TemporaryFolder home;
    ASSERT_TRUE(writeJpeg(scan->url / "frame_00000.jpg", Pixels8(40, 100, 3, 50)));
    ASSERT_TRUE(writeJpeg(home.path() / "private.jpg", Pixels8(40, 100, 3, 50)));
    fs::create_symlink(home.path() / "private.jpg", scan->url / "frame_00001.jpg");
    ASSERT_EQ(mkfifo((scan->url / "frame_00002.jpg").c_str(), 0600), 0);
    const QStringList images = ScanImagesViewController(scan).images;
    ASSERT_EQ(images.size(), 3);
    EXPECT_EQ(shown(images[0], {1920, 1440}).size(), QSize(40, 100));
    for (int i : {1, 2}) EXPECT_EQ(shown(images[i], {1920, 1440}).size(), QSize(emptyThumbnailImage().width, emptyThumbnailImage().height));
}

TEST(Thumbnails, AThinPictureTakesLittle) {
    const TemporaryFolder home;
    ASSERT_TRUE(writeJpeg(home.path() / "thin.jpg", Pixels8(1, 8000, 3, 50)));
    rusage before{}, after{};
    getrusage(RUSAGE_SELF, &before);
    const QImage image = shown(thumbnailAddress(home.path() / "thin.jpg"), {240, 240});
    getrusage(RUSAGE_SELF, &after);
    EXPECT_NEAR(qRed(image.pixel(120, 120)), 50, 3);
    EXPECT_LT(after.ru_maxrss - before.ru_maxrss, 100'000);   // kB
}

#pragma once

#include "core/base/Result.h"

#include <Eigen/Core>
#include <nlohmann/json_fwd.hpp>

#include <filesystem>
#include <memory>
#include <optional>
#include <string>
#include <vector>

class Scan;
struct ScanInfo;
namespace view3d { class Node; }

/// Names a scan of a project by its folder.
struct ScanReference {
    enum class ScanLocation { documents, projectRelative };   ///< stored numbers
    enum class ScanType { referenceScan, mobileCapture };     ///< the one that the others are aligned to, or any other
    std::string scanDirName;
    ScanLocation scanLocation = ScanLocation::documents;
    ScanType scanType = ScanType::mobileCapture;
    std::filesystem::path project;   ///< folder of the project that it belongs to; not stored

    /// The scan's folder; nothing when the name isn't one plain name, which could lead anywhere.
    std::optional<std::filesystem::path> folder() const;
    /// Null when the folder is gone or isn't a scan.
    std::shared_ptr<Scan> scan() const;
    /// Capitals and small letters are the same.
    bool namesSameFolder(const ScanReference& other) const;
};

class SceneItem;
using SceneItemPtr = std::shared_ptr<SceneItem>;
enum class SceneItemType { group, scan };   ///< stored numbers

/// A scan or a named group in the tree of a project's scene. The tree has no lock: use it on one thread.
class SceneItem {
public:
    enum class Color { green, blue, pink, teal, red, gray, orange };

    static SceneItemPtr makeGroup(std::string name);
    static SceneItemPtr makeScan(std::optional<ScanReference> scanRef);

    const SceneItemType type;
    std::string name;                        ///< of a group
    std::optional<ScanReference> scanRef;
    double opacity = 1;
    std::vector<SceneItemPtr> children;      ///< in display order
    /// Where the scan lies in this project, as saved: scene from the session that captured it. It holds whatever moves the
    /// scan's files or its model, in whichever project. Absent: see `placementByRecord`.
    std::optional<Eigen::Matrix4f> sceneFromSession;

    // Not stored with the tree.
    Color color;                             ///< the first six in turn
    bool selected = false;
    Eigen::Matrix4f placement = Eigen::Matrix4f::Identity();   ///< likewise, at this moment
    std::weak_ptr<view3d::Node> node;        ///< what shows it, if anything does

    /// What people read: the group's name or the scan's title, which is looked up on disk.
    std::string displayName() const;

    /// Scene from the coordinates of the scan's files as last read: of all that was captured, or of its model with
    /// `Scan::shownFromCaptured`.
    Eigen::Matrix4f sceneFromFile(const Eigen::Matrix4f& shownFromCaptured = Eigen::Matrix4f::Identity()) const;
    /// Places what that gives.
    void setSceneFromFile(const Eigen::Matrix4f& sceneFromFile) { placement = sceneFromFile * fileFromSession_; }
    /// Reads the coordinates of the scan's files. The placement stays.
    void readFiles(const ScanInfo& info);
    /// Everything below, first the children, then what is below each of them.
    std::vector<SceneItemPtr> allDescendants() const;
    /// The first item below that shows the scan; null when none does.
    SceneItemPtr item(const ScanReference& scan) const;

private:
    SceneItem(SceneItemType type, std::string name, std::optional<ScanReference> scanRef);

    Eigen::Matrix4f fileFromSession_ = Eigen::Matrix4f::Identity();
};

/// Where a scan lies that no project has placed yet: as its record tells, else as its model does; always in its true size, unmirrored.
Eigen::Matrix4f placementByRecord(const Scan& scan);

nlohmann::json toJson(const ScanReference& reference);
/// Nothing unless it is whole.
std::optional<ScanReference> scanReferenceFromJson(const nlohmann::json& document);
nlohmann::json toJson(const SceneItem& root);
/// Strict about the tree; an unreadable opacity or reference is left out.
Result<SceneItemPtr> sceneItemFromJson(const nlohmann::json& document);

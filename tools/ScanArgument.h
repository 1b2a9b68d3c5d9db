#pragma once

#include "app/recording/Sensor.h"
#include "app/storage/Scan.h"
#include "core/geometry/FrameLoader.h"

#include <nlohmann/json_fwd.hpp>

#include <memory>
#include <string>

class Arguments;
class ScanProcess;
enum class ModelChange;
struct SaveAnchorReturnInfo;

/// The scan that the user named: by the name of its folder in the documents folder, or by a path. An interrupted
/// recording is finished first. Throws CommandError with a sentence for the user when there is none, when it is still
/// being recorded, or when its record is damaged.
std::shared_ptr<Scan> openScan(const std::string& nameOrPath);

/// The same, but a damaged record is no hindrance: `scanInfo` is absent then.
std::shared_ptr<Scan> openModel(const std::string& nameOrPath);

/// The same, but only the record is needed: a recording stays as it is.
std::shared_ptr<Scan> openRecord(const std::string& nameOrPath);

/// Finds the folder, whatever its state.
std::shared_ptr<Scan> findScan(const std::string& nameOrPath);

/// Gives the scan its new model; the user's changes to the one before go only with --anyway.
SaveAnchorReturnInfo runProcess(const ScanProcess& process, Scan& scan, const Arguments& arguments, const std::string& title);

/// Before a change that deletes the scan's texture: throws CommandError, naming all that goes, unless --drop-texture is given.
void checkTextureMayGo(const Scan& scan, const Arguments& arguments, ModelChange change);

/// The saved depth that the user named: of a scan, or of a recorded sequence (core/geometry/RecordedSequence.h).
struct NamedDepth {
    LoadedFrames frames;      ///< those with depth
    bool hasOffset = false;   ///< see `readDepthFrame`
    bool isSequence = false;
};
NamedDepth openDepth(const std::string& nameOrPath);

/// The simulated place that --scene names, or the saved scan of --replay; the room without either.
capture::Sensor chosenSensor(const Arguments& arguments);

/// Prints a document for --json.
void printJson(nlohmann::json document);

/// What keeps the scan from being whole, in a few words; empty when it is.
std::string recordingState(const Scan& scan);

/// What --json tells about a scan.
nlohmann::json describe(const Scan& scan);

/// Text from a scan in one line, without characters that would steer a terminal.
std::string oneLine(const std::string& text);
/// A date as people write it: 2024-05-01 10:20
std::string dateText(Date date, const char* format = "%Y-%m-%d %H:%M");

#include "tools/Command.h"

extern const Command scansCommand, infoCommand, duplicateCommand, deleteCommand, renameCommand, revertCommand;
extern const Command weldCommand, smoothCommand, simplifyCommand, levelCommand, meshCommand;
extern const Command captureCommand;
extern const Command projectsCommand, newProjectCommand, addCommand, placeCommand, alignCommand, removeCommand;
extern const Command fuseCommand, refineCommand, inspectCommand, posesCommand, sfmCommand;
extern const Command textureCommand, processCommand, mvicpCommand;
extern const Command exportCommand, cloudCommand, uploadCommand, loginAnswerCommand;
extern const Command cropCommand, transformCommand;
extern const Command linesCommand, floorPlanCommand;
extern const Command viewCommand;
extern const Command screenCommand;
extern const Command footCommand, barcodeCommand;
extern const Command mapCommand;

const std::vector<Command>& commands() {
    static const std::vector<Command> all{
        scansCommand,
        infoCommand,
        duplicateCommand,
        deleteCommand,
        renameCommand,
        revertCommand,
        weldCommand,
        smoothCommand,
        simplifyCommand,
        meshCommand,
        levelCommand,
        captureCommand,
        fuseCommand,
        posesCommand,
        sfmCommand,
        refineCommand,
        textureCommand,
        processCommand,
        mvicpCommand,
        projectsCommand,
        newProjectCommand,
        addCommand,
        placeCommand,
        alignCommand,
        removeCommand,
        cropCommand,
        transformCommand,
        exportCommand,
        cloudCommand,
        uploadCommand,
        linesCommand,
        floorPlanCommand,
        viewCommand,
        mapCommand,
        screenCommand,
        footCommand,
        barcodeCommand,
        inspectCommand,
        loginAnswerCommand,
    };
    return all;
}

const std::vector<Option>& windowOptions() {
    static const std::vector<Option> options{
        {"scene", "NAME", "what the simulated sensor sees at the start: room, table, corridor or foot"},
        {"replay", "SCAN", "the frames of a saved scan with depth instead"},
    };
    return options;
}

const std::vector<Option>& commonOptions() {
    static const std::vector<Option> options{
        {"documents", "DIR", "the folder that holds the scans"},
        {"set", "KEY=VALUE", "overrides a setting for this run"},
        {"phone", "", "keeps to the budgets of a phone instead of a tablet"},
        {"json", "", "prints for programs"},
        {"verbose", "", "shows the diagnostics"},
        {"help", "", "explains the command, or all of them"},
    };
    return options;
}

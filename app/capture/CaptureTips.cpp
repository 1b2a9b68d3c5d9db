/*
 * Builds the screen of scanning tips, with one of two lists of pages chosen by the capture mode.
 * Both lists open with the same page about moving, and the rest deal either with how to scan or
 * with the settings of the high resolution mode.
 */
#include "app/capture/CaptureTips.h"

TipsScreen* captureTips(bool highRes) {
    // Kept apart so that both lists tell the same controls. Each line break in the text starts
    // another way of moving.
    const TipsScreen::Page moving{
        "Moving", "The camera walks by itself until you take over.\nDrag to look around\nW A S D or the arrow keys walk\n"
        "Q and E or the wheel lower and lift\nTwo fingers walk, and step ahead as they part", "person-simple-walk"};
    const QList<TipsScreen::Page> general{
        moving,
        {"Move Slowly", "Keep a slow and steady motion to reduce blurry images", "hand-palm"},
        {"Large Objects", "Bigger things like a room work best", "armchair"},
        {"Tiny Details", "Small or thin objects may not get picked up", "plant"},
        {"Plan your route", "Scan each area once, avoid redoing the same area", "path"}};
    const QList<TipsScreen::Page> inHighRes{
        moving,
        {"High Res Mode", "Best for medium sized objects\nUse 'Low Res' to capture large areas.", "dots-nine"},
        {"Confidence", "Filters depth data by quality. 'High' keeps only the best data\n'Low' allows all data", "cell-signal-medium"},
        {"Max Depth", "Set a maximum scan distance.\nSet to a low value to filter out background objects", "ruler"},
        {"Masking", "'Person' keeps only people in view.\n'Object' tries to keep the most prominent thing in view", "user-focus"},
        {"Resolution", "Lower values give a more detailed scan, but limit the scan area.\nSuggested default: 9 mm", "grid-nine"}};
    // Both lists are built on every call, and one is passed on. Nothing here keeps or deletes the
    // screen, so the caller must take it over.
    return new TipsScreen("Scanning Tips", highRes ? inHighRes : general);
}

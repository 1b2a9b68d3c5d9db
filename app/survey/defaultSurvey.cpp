#include "app/storage/FolderListing.h"
#include "app/survey/Survey.h"

namespace {
using Texts = std::vector<std::string>;

/// Several may be chosen, and the last one takes words of the user's own.
auto severalOf(std::string title, std::string tag, const Texts& texts) {
    Choices choices = plainChoices(texts);
    choices.push_back(std::make_shared<MultipleChoiceResponse>("Other", true));
    return std::make_shared<MultipleChoiceQuestion>(std::move(title), std::move(choices), true, std::move(tag));
}

auto yesOrNo(std::string title, std::string tag) {
    return std::make_shared<BinaryQuestion>(std::move(title), plainChoices({"Yes", "No"}), true, std::move(tag));
}

auto howImportant(std::string title, std::string tag, const Texts& rows) {
    std::vector<std::shared_ptr<MultipleChoiceQuestion>> questions;
    for (const std::string& row : rows)
        questions.push_back(std::make_shared<MultipleChoiceQuestion>(row, plainChoices({"Not Important", "Somewhat Important", "Very Important"}), false, sanitizedDashed(row)));
    return std::make_shared<InlineMultipleChoiceQuestionGroup>(std::move(title), std::move(questions), std::move(tag));
}

/// Shows `question` only to those who took the first choice of `source`.
template <class Question, class Source>
std::shared_ptr<Question> shownBy(const std::shared_ptr<Source>& source, std::shared_ptr<Question> question) {
    question->visibilityLogic = {VisibilityLogic::LogicType::choiceMustBeSelected, source->choices.front()->uuid};
    return question;
}
}

const std::shared_ptr<Survey>& defaultSurvey() {
    static const std::shared_ptr<Survey> survey = [] {
        auto usingFor = severalOf("What are you primarily using Orvalis for?", "what-using-for",
                                  {"Work / Professionally", "Fun", "Home Improvement / DIY", "Just trying it out"});
        auto measures = yesOrNo("Do you use the app for measuring?", "do-you-measure");
        auto whitelabel = shownBy(usingFor, yesOrNo("Would you be interested in speaking with us about creating a whitelabel app or custom integration with your existing workflow?", "whitelabel-question"));
        auto hasFeedback = yesOrNo("Do you have any feedback or feature ideas for us?", "do-you-have-feedback");
        auto more = yesOrNo("Do you want to answer a few more questions?", "answer-a-few-more");
        auto precise = shownBy(more, yesOrNo("Do you use high precision LIDAR scanners?", "do-you-high-precision-lidar"));
        return std::make_shared<Survey>(std::vector<SurveyQuestionPtr>{
            usingFor,
            severalOf("What do you scan?", "what-do-you-scan",
                      {"Rooms / Interiors", "Landscape / Garden", "Construction / GIS", "Artwork", "Forensic / Insurance", "Food"}),
            howImportant("What improvements are important to you?", "importance-what-improvements",
                         {"Faster Texturing / Processing", "Better Texture Quality", "Scanning Smaller Objects", "Scanning Larger Areas"}),
            howImportant("What new features are important to you?", "importance-what-new-features",
                         {"Floorplans / Blueprints", "3D Notes / Annotations", "Point Cloud Capture Mode", "Combining Scans / Projects", "Better Help / Tutorials"}),
            howImportant("What new sharing features are important to you?", "importance-what-sharing-features",
                         {"Video / Photo capture", "Sharing scans between devices", "Share scans to a web link", "Import an existing 3D Model", "Batch exporting / share scans"}),
            measures,
            shownBy(measures, howImportant("What new measuring features are important to you?", "importance-what-new-measuring",
                                           {"Volume / Stockpile", "Circumference", "Surface Area", "Saving / Exporting Measurements"})),
            severalOf("What industry are you in / using the app for?", "what-industry-are-you",
                      {"Architecture", "Interior Design", "Real Estate", "Construction", "GIS", "Film & TV", "Insurance"}),
            whitelabel,
            shownBy(whitelabel, std::make_shared<ContactFormQuestion>("Please share your contact info and we will reach out", "contact-form")),
            hasFeedback,
            shownBy(hasFeedback, std::make_shared<CommentsFormQuestion>("Tell us your feedback or feature requests", "Optionally leave your email", "feedback-comments-form")),
            more,
            shownBy(more, severalOf("What Desktop Software do you use the app with?", "what-desktop-software",
                                    {"Fusion360", "Revit", "ArchiCAD", "Blender / Maya", "Unreal Engine", "Unity", "Snap / Spark AR Filters"})),
            precise,
            shownBy(precise, severalOf("Select which hi-precision LiDAR Scanners you use", "which-hp-lidar", {"Leica", "FARO", "Riegl", "Trimble"})),
            shownBy(more, severalOf("Do you use any of these Cloud services?", "what-cloud-service", {"Recap", "Vectorworks Cloud", "ESRI", "Cesium", "BIM 360"})),
            shownBy(more, severalOf("Do you use any of these iOS apps with your 3D scans?", "what-ios-apps",
                                    {"Morpholio", "Procreate", "Shapr3D", "Adobe Aero", "Reality Composer"})),
        }, "001");
    }();
    return survey;
}

#pragma once

#include "app/maps/GroundPicture.h"
#include "app/maps/MapContent.h"
#include "app/shell/Screen.h"

/// "Scan Map": one scan's model in its place on earth, seen from above, and the way that the camera took.
class WKMapViewController : public Screen {
    Q_OBJECT
    QML_ELEMENT
    QML_UNCREATABLE("")
    Q_PROPERTY(MapContent* map READ map CONSTANT)
    Q_PROPERTY(QString infoLabel MEMBER infoLabel NOTIFY changed)
    Q_PROPERTY(bool show_routes_toggle MEMBER show_routes_toggle NOTIFY changed)
    Q_PROPERTY(bool found READ found NOTIFY changed)
public:
    explicit WKMapViewController(std::shared_ptr<Scan> scan) : scan_(std::move(scan)) {}
    ~WKMapViewController() override { job_.cancel(); }
    QString view() const override { return "ScanMapView"; }
    void appear() override;

    MapContent* map() { return &map_; }
    bool found() const { return !map_.picture().image.isNull(); }

    Q_INVOKABLE void showRoutesTapped();
    /// Shows the model on the ground in the user's browser, to be turned and tilted.
    Q_INVOKABLE void openInBrowserTapped();

    QString infoLabel;                 ///< how good the place is; empty until it is known
    bool show_routes_toggle = false;

Q_SIGNALS:
    void changed();

private:
    std::shared_ptr<Scan> scan_;
    bool started_ = false;
    Job job_;
    ScanOnEarth onEarth_;
    MapContent map_;
};

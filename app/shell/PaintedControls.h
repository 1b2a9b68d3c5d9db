#pragma once

#include <QColor>
#include <QQuickPaintedItem>

/// A ring that fills from its top, clockwise.
class ProgressCircle : public QQuickPaintedItem {
    Q_OBJECT
    QML_ELEMENT
    Q_PROPERTY(double progress MEMBER progress_ NOTIFY changed)                        // 0 to 1
    Q_PROPERTY(double angleOffset MEMBER angleOffset_ NOTIFY changed)                  // radians
    Q_PROPERTY(double ringWidth MEMBER ringWidth_ NOTIFY changed)
    Q_PROPERTY(QColor ringColor MEMBER ringColor_ NOTIFY changed)
    Q_PROPERTY(QColor ringBackgroundColor MEMBER ringBackgroundColor_ NOTIFY changed)  // of the whole ring, below the progress
public:
    ProgressCircle();
    void paint(QPainter* painter) override;
Q_SIGNALS:
    void changed();

private:
    double progress_ = 0, angleOffset_ = 0, ringWidth_ = 4;
    QColor ringColor_ = Qt::blue, ringBackgroundColor_ = Qt::white;
};

/// What a StepButton stands on: a rounded plate, if wanted with an arrow's tip at its right end.
class StepPlate : public QQuickPaintedItem {
    Q_OBJECT
    QML_ELEMENT
    Q_PROPERTY(double arrowWidth MEMBER arrowWidth_ NOTIFY changed)   // 0 without a tip
    Q_PROPERTY(QColor color MEMBER color_ NOTIFY changed)
public:
    StepPlate();
    void paint(QPainter* painter) override;
    static constexpr double shadow = 4;   ///< what it needs on each side beyond the plate
Q_SIGNALS:
    void changed();

private:
    double arrowWidth_ = 0;
    QColor color_ = Qt::gray;
};

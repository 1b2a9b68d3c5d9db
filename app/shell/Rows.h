#pragma once

#include <QAbstractListModel>
#include <QHash>
#include <QList>
#include <QSet>

#include <algorithm>

/// A list of Q_GADGET values with a comparable `id`, for views, under the single role "value".
template <class Row>
class Rows : public QAbstractListModel {
public:
    using QAbstractListModel::QAbstractListModel;

    int rowCount(const QModelIndex& = {}) const override { return int(rows_.size()); }
    QVariant data(const QModelIndex& at, int) const override { return QVariant::fromValue(rows_[at.row()]); }
    QHash<int, QByteArray> roleNames() const override { return {{Qt::UserRole, "value"}}; }

    const QList<Row>& all() const { return rows_; }

    /// Shows another list. Rows leave, enter, move or change in place, so that views can animate it;
    /// where more than a page of them differ, the list simply is another one.
    void assign(const QList<Row>& target) {
        if (rows_.isEmpty() || target.isEmpty()) return reset(target);
        QSet<QString> wanted;
        for (const Row& row : target) wanted.insert(row.id);
        const auto staying = std::count_if(rows_.begin(), rows_.end(), [&](const Row& row) { return wanted.contains(row.id); });
        if (rows_.size() + target.size() - 2 * staying > 30) return reset(target);
        for (int i = int(rows_.size()) - 1; i >= 0; --i) {
            if (wanted.contains(rows_[i].id)) continue;
            beginRemoveRows({}, i, i);
            rows_.removeAt(i);
            endRemoveRows();
        }
        for (int i = 0; i < target.size(); ++i) {
            if (i >= rows_.size() || rows_[i].id != target[i].id) {
                int from = i + 1;
                while (from < rows_.size() && rows_[from].id != target[i].id) ++from;
                if (from < rows_.size()) {
                    beginMoveRows({}, from, from, {}, i);
                    rows_.move(from, i);
                    endMoveRows();
                } else {
                    beginInsertRows({}, i, i);
                    rows_.insert(i, target[i]);
                    endInsertRows();
                }
            }
            change(i, target[i]);
        }
    }

    /// Changes the row with the same id.
    void update(const Row& row) {
        for (int i = 0; i < rows_.size(); ++i)
            if (rows_[i].id == row.id) return change(i, row);
    }

private:
    void reset(const QList<Row>& target) {
        if (rows_.isEmpty() && target.isEmpty()) return;
        beginResetModel();
        rows_ = target;
        endResetModel();
    }
    void change(int i, const Row& row) {
        if (rows_[i] == row) return;
        rows_[i] = row;
        Q_EMIT dataChanged(index(i), index(i));
    }

    QList<Row> rows_;
};

#include "core/ml/feet/WarpIncrement.h"

#include <Eigen/Geometry>
#include <Eigen/SVD>
#include <algorithm>
#include <cfloat>
#include <cmath>

using Eigen::Matrix3f, Eigen::Vector3f;

namespace {
/// What belongs to one template point: three angles about x, y and z, the translation, and two zeros that fill the registers.
using Six = Eigen::Matrix<float, 8, 1>;
using SixBySix = Eigen::Matrix<float, 8, 6>;
using Parameters = std::vector<Six>;

/// Rotation about x, then y, then z, with its derivatives.
struct Turn {
    Matrix3f rotation, byAngle[3];

    explicit Turn(const Six& x) {
        const float ca = std::cos(x[0]), sa = std::sin(x[0]), cb = std::cos(x[1]), sb = std::sin(x[1]), cg = std::cos(x[2]), sg = std::sin(x[2]);
        rotation << cb * cg, sa * sb * cg - ca * sg, ca * sb * cg + sa * sg,
                    cb * sg, sa * sb * sg + ca * cg, ca * sb * sg - sa * cg,
                    -sb, sa * cb, ca * cb;
        byAngle[0] << 0, ca * sb * cg + sa * sg, -sa * sb * cg + ca * sg,
                      0, ca * sb * sg - sa * cg, -sa * sb * sg - ca * cg,
                      0, ca * cb, -sa * cb;
        byAngle[1] << -sb * cg, sa * cb * cg, ca * cb * cg,
                      -sb * sg, sa * cb * sg, ca * cb * sg,
                      -cb, -sa * sb, -ca * sb;
        byAngle[2] << -cb * sg, -sa * sb * sg - ca * cg, -ca * sb * sg + sa * cg,
                      cb * cg, sa * sb * cg - ca * sg, ca * sb * cg + sa * sg,
                      0, 0, 0;
    }
};

/// The equations A · dx = g of one step. A has a full block for each point; neighbours are coupled parameter by parameter,
/// so that an edge holds six numbers. Where they stand depends on the graph alone.
class NormalEquations {
public:
    Parameters right;                 // g
    std::vector<SixBySix> blocks;

    NormalEquations(const RegularizationGraph& graph, float kernel) : right(graph.size()), blocks(graph.size()), rows_(graph.size() + 1) {
        struct Half { uint32_t row, column, edge; };
        std::vector<Half> halves;
        for (const auto& list : graph)
            for (size_t m = 1; m < list.size(); ++m) {
                const auto center = uint32_t(list[0].index), neighbor = uint32_t(list[m].index), edge = uint32_t(edges_.size());
                if (center == neighbor) continue;   // an identical point was met first
                edges_.push_back({std::min(center, neighbor), std::max(center, neighbor), std::exp(kernel * list[m].squaredDistance), 0, 0});
                halves.push_back({center, neighbor, edge});
                halves.push_back({neighbor, center, edge});
            }
        std::sort(halves.begin(), halves.end(), [](const Half& a, const Half& b) {
            return a.row != b.row ? a.row < b.row : a.column != b.column ? a.column < b.column : a.edge < b.edge;
        });
        for (size_t i = 0; i < halves.size(); ++i) {
            const Half& half = halves[i];
            if (i == 0 || half.row != halves[i - 1].row || half.column != halves[i - 1].column) columns_.push_back(half.column);
            Edge& edge = edges_[half.edge];
            (half.row == edge.low ? edge.inLow : edge.inHigh) = uint32_t(columns_.size() - 1);
            rows_[half.row + 1] = uint32_t(columns_.size());
        }
        for (size_t i = 1; i < rows_.size(); ++i) rows_[i] = std::max(rows_[i], rows_[i - 1]);
        couplings_.resize(columns_.size());
    }

    void clear() {
        std::fill(right.begin(), right.end(), Six::Zero());
        std::fill(blocks.begin(), blocks.end(), SixBySix::Zero());
        std::fill(couplings_.begin(), couplings_.end(), Six::Zero());
    }

    /// Squares of rows, each times `weight`: their derivatives by the six parameters of `point`, and what is missing.
    void add(size_t point, const Eigen::Matrix<float, 6, 1>& derivative, float missing, float weight) {
        blocks[point].topRows<6>() += weight * derivative * derivative.transpose();
        right[point].head<6>() += weight * missing * derivative;
    }

    /// Holds neighbours together: the square of their difference, beyond `boundary` only its size.
    void addStiffness(const Parameters& x, float stiffness, float boundary) {
        for (const Edge& edge : edges_) {
            const float factor = stiffness * edge.weight;
            Six square = Six::Zero(), pull = Six::Zero();
            for (int k = 0; k < 6; ++k) {
                const float delta = x[edge.low][k] - x[edge.high][k], size = std::abs(delta);
                const bool far = size > boundary;
                square[k] = factor * (far ? boundary / (4 * (size - boundary / 2)) : 0.5f);
                pull[k] = factor * (far ? std::copysign(boundary / 2, delta) : delta / 2);
            }
            for (int k = 0; k < 6; ++k) blocks[edge.low](k, k) += square[k], blocks[edge.high](k, k) += square[k];
            couplings_[edge.inLow] -= square, couplings_[edge.inHigh] -= square;
            right[edge.low] -= pull, right[edge.high] += pull;
        }
    }

    /// By conjugate gradients from zero, each unknown scaled by its own diagonal.
    void solve(Parameters& x, size_t iterations, float tolerance) const {
        const size_t count = right.size();
        x.assign(count, Six::Zero());
        const float enough = std::max(tolerance * tolerance * dot(right, right), FLT_MIN);
        Parameters left = right, scale(count), direction(count), scaled(count), image(count);
        for (size_t i = 0; i < count; ++i)
            for (int k = 0; k < 8; ++k) scale[i][k] = k < 6 && blocks[i](k, k) != 0 ? 1 / blocks[i](k, k) : 1;
        for (size_t i = 0; i < count; ++i) direction[i] = scale[i].cwiseProduct(left[i]);
        float size = dot(left, direction);
        if (dot(left, left) < enough) return;
        for (size_t n = 0; n < iterations; ++n) {
            multiply(direction, image);
            const float step = size / dot(direction, image);
            for (size_t i = 0; i < count; ++i) x[i] += step * direction[i], left[i] -= step * image[i];
            if (dot(left, left) < enough) return;
            for (size_t i = 0; i < count; ++i) scaled[i] = scale[i].cwiseProduct(left[i]);
            const float next = dot(left, scaled), share = next / size;
            size = next;
            for (size_t i = 0; i < count; ++i) direction[i] = scaled[i] + share * direction[i];
        }
    }

private:
    struct Edge {
        uint32_t low, high;
        float weight;
        uint32_t inLow, inHigh;   // its places in `couplings_`
    };

    static float dot(const Parameters& a, const Parameters& b) {
        Six sum = Six::Zero();
        for (size_t i = 0; i < a.size(); ++i) sum += a[i].cwiseProduct(b[i]);
        return sum.sum();
    }

    void multiply(const Parameters& x, Parameters& result) const {
        for (size_t i = 0; i < x.size(); ++i) {
            Six sum = blocks[i].col(0) * x[i][0];
            for (int k = 1; k < 6; ++k) sum += blocks[i].col(k) * x[i][k];
            for (uint32_t c = rows_[i]; c < rows_[i + 1]; ++c) sum += couplings_[c].cwiseProduct(x[columns_[c]]);
            result[i] = sum;
        }
    }

    std::vector<Edge> edges_;                // one for each entry of the graph: mutual neighbours count twice
    std::vector<uint32_t> rows_, columns_;   // where each point's couplings begin, and with whom they are
    Parameters couplings_;
};
}

Matrix3f rotationFactor(const Matrix3f& matrix) {
    const Eigen::JacobiSVD<Matrix3f> svd(matrix, Eigen::ComputeFullU | Eigen::ComputeFullV);
    Matrix3f u = svd.matrixU();
    u.col(0) *= (u * svd.matrixV().transpose()).determinant() < 0 ? -1.f : 1.f;
    return u * svd.matrixV().transpose();
}

bool estimateWarpIncrement(const FloatCloud& target, const std::vector<Vector3f>& warped, const std::vector<Correspondence>& toPoints,
                           const std::vector<Correspondence>& toPlanes, const RegularizationGraph& graph, const WarpIncrementSettings& settings,
                           WarpField& increments) {
    increments.assign(warped.size(), Eigen::Matrix4f::Identity());
    const bool points = !toPoints.empty() && settings.pointToPointWeight > 0, planes = !toPlanes.empty() && settings.pointToPlaneWeight > 0;
    if ((!points && !planes) || (planes && !target.hasNormals())) return false;

    NormalEquations equations(graph, -0.5f / (settings.regularizationSigma * settings.regularizationSigma));
    Parameters x(warped.size(), Six::Zero()), step;
    std::vector<Turn> turns;
    Eigen::Matrix<float, 3, 6> derivative;
    derivative.rightCols<3>().setIdentity();
    auto missing = [&](const Correspondence& one) {
        const Vector3f& q = warped[one.srcIndex];
        const Turn& turn = turns[one.srcIndex];
        for (int k = 0; k < 3; ++k) derivative.col(k) = turn.byAngle[k] * q;
        return Vector3f(target.points[one.dstIndex] - turn.rotation * q - x[one.srcIndex].segment<3>(3));
    };
    bool settled = false;
    for (size_t n = 0; n < settings.maxGaussNewtonIterations && !settled; ++n) {
        turns.clear();
        for (const Six& one : x) turns.emplace_back(one);
        equations.clear();
        if (points)
            for (const Correspondence& one : toPoints) {
                const Vector3f error = missing(one);
                for (int k = 0; k < 3; ++k) equations.add(one.srcIndex, derivative.row(k).transpose(), error[k], settings.pointToPointWeight);
            }
        if (planes)
            for (const Correspondence& one : toPlanes) {
                const Vector3f error = missing(one), &normal = target.normals[one.dstIndex];
                equations.add(one.srcIndex, derivative.transpose() * normal, normal.dot(error), settings.pointToPlaneWeight);
            }
        equations.addStiffness(x, settings.stiffnessWeight, settings.huberBoundary);
        equations.solve(step, settings.maxConjugateGradientIterations, settings.conjugateGradientTolerance);
        float longest = 0;
        for (size_t i = 0; i < x.size(); ++i) x[i] += step[i], longest = std::max(longest, step[i].squaredNorm());
        settled = longest < settings.gaussNewtonTolerance * settings.gaussNewtonTolerance;
    }
    for (size_t i = 0; i < x.size(); ++i) {
        increments[i].topLeftCorner<3, 3>() = rotationFactor(Turn(x[i]).rotation);
        increments[i].topRightCorner<3, 1>() = x[i].segment<3>(3);
    }
    return settled;
}

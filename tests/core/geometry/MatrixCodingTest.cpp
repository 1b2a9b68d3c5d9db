/*
 * Checks the two written forms of a 4 by 4 pose, a flat list by rows and an object with named
 * entries, and that damaged input gives no matrix. Angles between vectors and mixtures of two
 * poses follow.
 */
#include "core/geometry/MatrixCoding.h"

#include <gtest/gtest.h>
#include <nlohmann/json.hpp>

TEST(MatrixCoding, TwoFormsOfOnePose) {
    Eigen::Matrix4f pose;
    pose << 0, -1, 0, 1,
            1, 0, 0, 2,
            0, 0, 1, 3,
            0, 0, 0, 1;
    auto flat = toArray(pose);
    EXPECT_EQ(flat, (std::array<float, 16>{0, -1, 0, 1, 1, 0, 0, 2, 0, 0, 1, 3, 0, 0, 0, 1}));
    EXPECT_EQ(matrix4FromArray(flat), pose);
    EXPECT_FALSE(matrix4FromArray(std::span(flat).first(15)));

    nlohmann::json keyed = keyedMatrix(pose);
    // The first digit is the column and the second the row, so m41 to m43 are the translation.
    EXPECT_EQ(keyed["m41"], 1);
    EXPECT_EQ(keyed["m42"], 2);
    EXPECT_EQ(keyed["m43"], 3);
    EXPECT_EQ(keyed["m12"], 1);  // the x axis points along y
    EXPECT_EQ(matrixFromKeyed(keyed), pose);
    keyed["more"] = "ignored";
    EXPECT_EQ(matrixFromKeyed(keyed), pose);
    // Null, a text and a number beyond the range of float each spoil the whole matrix, as does a
    // missing key below; unknown keys do not.
    for (nlohmann::json spoilt : {nlohmann::json(), nlohmann::json("1"), nlohmann::json(1e300)}) {
        nlohmann::json copy = keyed;
        copy["m44"] = spoilt;
        EXPECT_FALSE(matrixFromKeyed(copy));
    }
    keyed.erase("m44");
    EXPECT_FALSE(matrixFromKeyed(keyed));
    EXPECT_NE(matrixDescription(pose).find("\narray([\n  [0.0000, -1.0000, 0.0000, 1.0000],\n  ["), std::string::npos);
}

TEST(MatrixCoding, AnglesAndMixtures) {
    Eigen::Vector3f a(1, 2, 3);
    // Rounding can push the cosine just past 1 or -1, where acos gives NaN, and NaN would fail
    // here.
    EXPECT_NEAR(angleBetweenVectors(a, a * 5), 0, 1e-3);
    EXPECT_NEAR(angleBetweenVectors(a, -a), M_PI, 1e-3);
    EXPECT_EQ(angleBetweenVectors(a, Eigen::Vector3f::Zero()), 0);
    Eigen::Matrix4f from = Eigen::Matrix4f::Identity(), to = from;
    to.topLeftCorner<3, 3>() << 0, 0, 1, 0, 1, 0, -1, 0, 0;
    to.col(3).head<3>() = a;
    Eigen::Matrix4f half = interpolated(from, to, 0.5f);
    // `to` is a quarter turn about y. Averaging the entries would give a first axis of (0.5, 0,
    // -0.5) with length 0.707, so the rotation has to stay a rotation.
    for (int axis = 0; axis < 3; ++axis) EXPECT_FLOAT_EQ(half.col(axis).head<3>().norm(), 1);
    EXPECT_TRUE((half.col(3).head<3>().isApprox(a / 2)));
}

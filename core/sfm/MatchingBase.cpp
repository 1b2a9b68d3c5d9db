/*
 * Checks, counts and joins match lists in which a feature of one view holds the index of its
 * partner in the other.
 */
#include "core/sfm/MatchingBase.h"

namespace sfm {

void remove_inconsistent_matches(MatchingResult* matches) {
    auto clean = [](std::vector<int>& own, const std::vector<int>& other) {
        for (size_t i = 0; i < own.size(); ++i)
            if (own[i] >= 0 && other[size_t(own[i])] != int(i)) own[i] = -1;
    };
    // The second pass already reads the thinned first list; mutual matches survive both, since
    // neither pass touches them.
    clean(matches->matches_1_to_2, matches->matches_2_to_1);
    clean(matches->matches_2_to_1, matches->matches_1_to_2);
}

int count_consistent_matches(const MatchingResult& matches) {
    int count = 0;
    for (size_t i = 0; i < matches.matches_1_to_2.size(); ++i)
        if (int j = matches.matches_1_to_2[i]; j >= 0 && matches.matches_2_to_1[size_t(j)] == int(i)) ++count;
    return count;
}

void combine_matching_results(const MatchingResult& sift, const MatchingResult& surf, MatchingResult* combined) {
    auto join = [](const std::vector<int>& first, const std::vector<int>& second, size_t offset) {
        std::vector<int> all = first;
        // With 300 SIFT features in view 2, SURF match 7 becomes 307, while -1 has to stay -1.
        for (int match : second) all.push_back(match < 0 ? -1 : match + int(offset));
        return all;
    };
    *combined = {join(sift.matches_1_to_2, surf.matches_1_to_2, sift.matches_2_to_1.size()),
                 join(sift.matches_2_to_1, surf.matches_2_to_1, sift.matches_1_to_2.size())};
}

}

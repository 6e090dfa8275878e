#include "UI/Commands/Support/Resources.h"

#include <QtGui/QImage>

#include <gmock/gmock.h>

using Ku::Commands::Resources;

TEST(Resources, have_a_picture_or_file_for_every_name) {
    std::vector<std::string> missing;
    const auto check = [&](const char* name, const Ks::ImageResource* image) {
        if (image->image().isNull())
            missing.emplace_back(name);
    };
#define IMAGE_SET(name, path)       \
    for (const int size : {16, 24}) \
        check(#name, Resources::name()->image(size));
#define IMAGE(name, path) check(#name, Resources::name());
#define CURSOR(name, path, x, y) check(#name, Resources::name());
#define RESOURCE_FILE(name, path)                \
    if (!exists(Resources::name()->localPath())) \
        missing.emplace_back(#name);
#include "UI/Commands/Support/ResourceCatalogue.inc"
    check("MilestoneFlag", Resources::MilestoneFlag()->image(16));
    check("RevisionMilestoneFlag", Resources::RevisionMilestoneFlag()->image(16));
    for (const int index : {-1, 0, 1, 7, 13, 14})
        check("CAMDemo", Resources::CAMDemo(index)->image(16));
    EXPECT_THAT(missing, testing::IsEmpty());
}

TEST(Resources, choose_the_demonstration_picture_by_its_index) {
    EXPECT_EQ(Resources::CAMDemo(7), Resources::CAMDemo(11));
    EXPECT_EQ(Resources::CAMDemo(13)->localPath().filename(), "select");
    for (const int outside : {-1, 0, 14})
        EXPECT_EQ(Resources::CAMDemo(outside), Resources::Unknown());
}

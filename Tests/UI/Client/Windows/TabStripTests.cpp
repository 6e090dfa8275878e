/*
 * Checks that choosing a tab that is already in view doesn't scroll the strip, while choosing one
 * out of view does.
 */
#include "UI/Client/Windows/ApplicationBarWidget.h"

namespace {

struct Page : Ku::ApplicationBar::TabEventHandlerBase {
    bool isEqual(const TabEventHandlerBase* other) const override { return other == this; }
    TabEventHandlerBase* clone() const override { return new Page; }
    void onActivate() override {}
};

TEST(TabStrip, StaysWhereItIsWhenATabIsChosen) {
    Ku::TabStrip strip(nullptr);
    strip.resize(600, 40);
    strip.setVisible(true);
    for (int i = 0; i < 20; ++i) {
        strip.tabs.emplace_back().handler = std::make_shared<Page>();
        strip.addTab("Bracket");
    }
    strip.show(19);
    // Painting makes Qt deliver pending resize and layout work before positions are read. Tab 17
    // must be in full view while 19 is chosen, or the comparison would prove nothing.
    strip.grab();
    const QRect place = strip.tabRect(17);
    ASSERT_TRUE(strip.rect().contains(place));
    strip.show(17);
    EXPECT_EQ(strip.tabRect(17), place);

    strip.show(0);
    EXPECT_GE(strip.tabRect(0).left(), 0) << "the strip must scroll to the selected tab";
}

}  // namespace

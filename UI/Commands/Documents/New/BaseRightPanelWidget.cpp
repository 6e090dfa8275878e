/*
 * Builds the common frame of a settings panel: a heading above a wrapped description, below which
 * derived panels add their own controls through `layout_`. `updateDocumentCreationInfo` passes the
 * result of the derived `getUiData` to the kind that the panel is bound to.
 */
#include "UI/Commands/Documents/New/BaseRightPanelWidget.h"

#include "UI/Commands/Documents/New/BaseDocumentCreationInfo.h"

namespace Ku {

BaseRightPanelWidget::BaseRightPanelWidget(QWidget* parent)
    : QWidget(parent),
      layout_(new QVBoxLayout(this)),
      headingLabel_(new QLabel(this)),
      descriptionLabel_(new QLabel(this)) {
    setObjectName("BaseRightPanelWidget");
    layout_->setContentsMargins(0, 0, 0, 0);
    layout_->setSpacing(12);
    headingLabel_->setObjectName("headingLabel");
    headingLabel_->setProperty("look", "title");
    descriptionLabel_->setObjectName("descriptionLabel");
    descriptionLabel_->setWordWrap(true);
    layout_->addWidget(headingLabel_);
    layout_->addWidget(descriptionLabel_);
}

void BaseRightPanelWidget::setSaveAsPreference(bool value) {
    // The base class doesn't create the box, so this stays null, and the value is ignored, until a
    // derived class has made one.
    if (saveAsPreference_)
        saveAsPreference_->setChecked(value);
}

void BaseRightPanelWidget::updateDocumentCreationInfo() const {
    if (info_)
        info_->updateFromPanelSettings(getUiData());
}

}  // namespace Ku

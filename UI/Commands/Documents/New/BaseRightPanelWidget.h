#pragma once

#include <QtCore/QVariantMap>
#include <QtWidgets/QCheckBox>
#include <QtWidgets/QLabel>
#include <QtWidgets/QVBoxLayout>

namespace Ku {

class BaseDocumentCreationInfo;

/// The settings of one kind of design, shown while that kind is selected. The kind stores them, so they are
/// kept when the user selects another one.
class BaseRightPanelWidget : public QWidget {
    Q_OBJECT
public:
    explicit BaseRightPanelWidget(QWidget* parent);

    void setHeading(const QString& text) { headingLabel_->setText(text); }
    void setDescription(const QString& text) { descriptionLabel_->setText(text); }
    void setSaveAsPreference(bool value);
    bool isSaveAsPreferenceEnabled() const { return saveAsPreference_ && saveAsPreference_->isChecked(); }

    BaseDocumentCreationInfo* getDocumentCreationInfo() const { return info_; }
    void setDocumentCreationInfo(BaseDocumentCreationInfo* info) { info_ = info; }
    /// Copies the user's settings from the widgets to the `BaseDocumentCreationInfo` of this kind of design.
    void updateDocumentCreationInfo() const;

    virtual QVariantMap getUiData() const = 0;
    virtual void setUiData(const QVariantMap& data) = 0;
    virtual void loadFromDocumentCreationInfo() = 0;

protected:
    QVBoxLayout* const layout_;
    QCheckBox* saveAsPreference_ = nullptr;

private:
    QLabel* const headingLabel_;
    QLabel* const descriptionLabel_;
    BaseDocumentCreationInfo* info_ = nullptr;
};

}  // namespace Ku

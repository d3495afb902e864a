#include "datacheck/form5.h"

#include <QFontMetrics>
#include <QMessageBox>
#include <QScreen>
#include <QStyleOptionButton>
#include <QStylePainter>
#include <QTimer>
#include <utility>

#include "datacheck/data_check.h"

namespace nx {
namespace {

// A button that breaks its text into lines, and makes it smaller where the system's fonts are too
// wide for it.
class WrappingButton final : public QPushButton {
 public:
  using QPushButton::QPushButton;

 protected:
  void paintEvent(QPaintEvent*) override {
    QStyleOptionButton option;
    initStyleOption(&option);
    const QString text = std::exchange(option.text, {});
    const QRect place = style()->subElementRect(QStyle::SE_PushButtonContents, &option, this);

    QStylePainter painter(this);
    painter.drawControl(QStyle::CE_PushButton, option);
    constexpr int kWrapped = Qt::AlignCenter | Qt::TextWordWrap;
    QFont smaller = font();
    while (smaller.pixelSize() > 1 &&
           !place.contains(QFontMetrics(smaller).boundingRect(place, kWrapped, text)))
      smaller.setPixelSize(smaller.pixelSize() - 1);
    painter.setFont(smaller);
    painter.drawItemText(place, kWrapped, palette(), isEnabled(), text, QPalette::ButtonText);
  }
};

}  // namespace

TForm5::TForm5(std::string folder)
    : folder_(std::move(folder)),
      Button1(new WrappingButton("Zkontrolovat soubory v podsložce DATA", this)),
      ProgressBar1(new QProgressBar(this)),
      ProgressBar2(new QProgressBar(this)) {
  setWindowTitle("Kontrola datových souborů Kantora 2.0 - 2.55 - před použitím ve verzi 2.70");
  setFixedSize(645, 65);
  move(screen()->availableGeometry().center() - rect().center());
  QFont small("Tahoma");
  small.setPixelSize(11);
  setFont(small);

  Button1->setGeometry(8, 8, 113, 49);
  ProgressBar1->setGeometry(128, 8, 507, 23);
  ProgressBar2->setGeometry(128, 34, 507, 23);
  for (QProgressBar* bar : {ProgressBar1, ProgressBar2}) {
    bar->setTextVisible(false);
    bar->setValue(0);
  }
  connect(Button1, &QPushButton::clicked, this, &TForm5::Button1Click);
}

TForm5::~TForm5() = default;

void TForm5::Button1Click() {
  Button1->setEnabled(false);
  Continue();
}

void TForm5::Continue() {
  if (isHidden()) return;  // the user has closed the window, and the program is about to end
  try {
    if (check_ == nullptr) {
      check_ = std::make_unique<DataCheck>(folder_);
      ProgressBar1->setMaximum(std::max(check_->TableCount(), 1));  // 0 would mean "busy"
    }
    if (check_->Continue()) {
      ProgressBar1->setValue(check_->TablesDone());
      ProgressBar2->setValue(check_->PercentDone());
      QTimer::singleShot(check_->Pause(), this, &TForm5::Continue);
      return;
    }
  } catch (const std::exception& error) {
    failed_ = true;
    QMessageBox::critical(this, {}, error.what());
    return;
  }
  QMessageBox::information(this, {},
                           "Data aktualizována. Spusťte Kantora 2 a proveďte reinstalaci modulů.");
  close();
}

}  // namespace nx

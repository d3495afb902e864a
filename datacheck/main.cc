// ktdatacheck brings the tables of the folder "data", beside the program itself, up to date.

#include <QApplication>

#include "datacheck/form5.h"
#include "engine/base/process_settings.h"

int main(int argc, char** argv) {
  // Programs of the version before the next one read the tables too.
  nx::SetProcessSettings({.newest_dictionary = 3});
  QApplication application(argc, argv);
  nx::TForm5 form((QApplication::applicationDirPath() + "/data").toStdString());
  form.show();
  return QApplication::exec();
}

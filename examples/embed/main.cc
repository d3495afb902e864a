// A program with the engine in it: keeps pupils in the folder that it is given.
#include <engine/host/connection.h>
#include <engine/host/query.h>
#include <engine/sql/host/embedded_engine.h>

#include <filesystem>
#include <iostream>

int main(int argc, char** argv) try {
  const std::filesystem::path folder = std::filesystem::absolute(argc > 1 ? argv[1] : "school");
  std::filesystem::create_directories(folder);
  nx::EmbeddedEngine engine;
  const nx::Connection school(engine.Server(), folder.string());

  nx::Query(school.Database(),
            "DROP TABLE IF EXISTS pupils; CREATE TABLE pupils (name NVARCHAR(40), class INT)")
      .Execute();
  nx::Query(school.Database(), "INSERT INTO pupils VALUES (?, ?)")
      .Execute({nx::Variant(u"Jana"), nx::Variant(7)});
  nx::Query pupils(school.Database(), "SELECT name, class FROM pupils WHERE class = ?");
  for (pupils.Execute({nx::Variant(7)}); pupils.Next();)
    std::cout << nx::FullText(pupils.Value(0), pupils.Columns()[0].type) << '\n';
} catch (const std::exception& error) {
  std::cerr << nx::PlainMessage(error) << '\n';
  return 1;
}

/*
 * Runs the real launcher script on a folder with two fake releases, then checks what was printed
 * and where the `current` link points.
 */
import { spawnSync } from "node:child_process";
import { copyFileSync, mkdirSync, readlinkSync, symlinkSync } from "node:fs";
import { join } from "node:path";
import { expect, test } from "vitest";
import { temporaryFolder } from "../../app/temporaryFolder.fixture.ts";
import { writeProgram } from "../updater.fixture.ts";

// A failing exit goes back and runs the old version at once. After a kill the link goes back too,
// but the old version prints nothing.
test.each([
  ["fails", "process.exit(1)", "new old a link", "1.0.0"],
  ["is killed", "process.kill(process.pid, 'SIGKILL')", "new ", "1.0.0"],
  ["is quit", "process.exit(0)", "new ", "2.0.0"],
  ["ends with the session", "process.kill(process.pid, 'SIGTERM')", "new ", "2.0.0"],
])("a new version that %s before it has shown that it works", (_, end, output, version) => {
  const root = temporaryFolder();
  const addVersion = (version: string, script: string) => {
    mkdirSync(join(root, version));
    writeProgram(join(root, version, "node"), script);
  };
  addVersion("1.0.0", 'process.stdout.write("old " + process.argv[3])');
  // The write is synchronous because the script ends itself in the next statement, and buffered
  // output could be lost.
  addVersion("2.0.0", `require("node:fs").writeSync(1, "new "); ${end}`);
  symlinkSync("1.0.0", join(root, "previous"));
  symlinkSync("2.0.0", join(root, "current"));
  const launcher = join(root, "korvane");
  copyFileSync(join(import.meta.dirname, "../../../../resources/launcher.sh"), launcher);

  const { stdout } = spawnSync("sh", [launcher, "a link"], { encoding: "utf8" });
  expect([stdout, readlinkSync(join(root, "current"))]).toEqual([output, version]);
});

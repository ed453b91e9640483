/*
 * Moves a played clock through January in a temporary folder, and reads after each log line which
 * files are left.
 */
import { mkdtempSync, readdirSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { expect, onTestFinished, test } from "vitest";
import { AgentLog } from "./AgentLog.ts";

test("a log goes after a month, and nothing else does", () => {
  const folder = mkdtempSync(join(tmpdir(), "agent-log-"));
  onTestFinished(() => rmSync(folder, { recursive: true }));
  let day = 1;
  const log = new AgentLog(folder, () => new Date(2026, 0, day, 9).getTime());
  log.info("New Year");
  writeFileSync(join(folder, "logs/korvane-notes.txt"), "");
  const kept = () => readdirSync(join(folder, "logs"));
  // Thirty days before this is 1 January at 9, exactly the first file's name. Only smaller names
  // go, so it stays.
  day = 31;
  log.info("The end of January");
  expect(kept()).toEqual(["korvane-2026-01-01-09.log", "korvane-2026-01-31-09.log", "korvane-notes.txt"]);
  // Day 32 of January rolls over to 1 February. Thirty days before is 2 January, and the first
  // file now sorts below that.
  day = 32;
  log.info("February");
  expect(kept()).toEqual(["korvane-2026-01-31-09.log", "korvane-2026-02-01-09.log", "korvane-notes.txt"]);
});

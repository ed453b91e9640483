/*
 * Drives the log inventory and the export through their IPC channels, with files in a temporary
 * user-data folder. The clock stands still at `NOW` and each file's modification time is set
 * relative to it, so range limits are exact. Save dialogs are answered in advance through the
 * shell's test controls, and the exported text is then read back from the target.
 */
import { mkdirSync, readFileSync, symlinkSync, utimesSync, writeFileSync } from "node:fs";
import { dirname, join } from "node:path";
import { expect, test } from "vitest";
import { createRegistryWithPage } from "../../app/registryWithPage.fixture.ts";
import { temporaryFolder } from "../../app/temporaryFolder.fixture.ts";
import { resolveUserDataPaths } from "../../app/userDataPaths.ts";
import { createLog } from "../diagnostics.fixture.ts";
import { createLogExporter, registerLogExportIpc } from "./createLogExporter.ts";

const NOW = Date.parse("2026-03-01T12:00:00Z");
const SCOPE = { accountId: "a1", companyId: "c1" };
const AGENT_LOG = "korvane/logs/korvane-2026-03-01-11.log";
const TENANT_LOG = "korvane/accounts/a1/companies/c1/logs/korvane-2026-03-01-11.2.log";

async function setUp() {
  const userData = temporaryFolder();
  const { shell, registry, ask } = await createRegistryWithPage({ userData });
  const paths = resolveUserDataPaths(userData);
  registerLogExportIpc(registry, createLogExporter({ shell, log: createLog(userData), paths, now: () => NOW }));
  function write(name: string, content: string, minutesAgo: number) {
    // Both times are set backwards from `NOW`: 61 minutes ago falls just outside a range of 1h, 30
    // minutes ago inside it.
    const [path, time] = [join(userData, name), new Date(NOW - minutesAgo * 60_000)];
    mkdirSync(dirname(path), { recursive: true });
    writeFileSync(path, content);
    utimesSync(path, time, time);
  }
  const exportLogs = (range: string) => ask("dev-panel:export-logs", { range, scope: SCOPE });
  return { shell, ask, write, exportLogs, userData, target: join(userData, "export.log") };
}

test("the inventory counts regular log files, and refuses a scope that leads elsewhere", async () => {
  const { ask, write, userData } = await setUp();
  write("main.log", "12345", 1);
  write("diagnostics/process-health.jsonl", "12", 2);
  // Neither entry in the agent's folder may count: this name doesn't match the agent's log
  // pattern, and the link made below has a matching name but isn't a regular file.
  write("korvane/logs/notes.txt", "private", 0);
  write(TENANT_LOG, "1", 0);
  symlinkSync(join(userData, "korvane/logs/notes.txt"), join(userData, AGENT_LOG));
  // With no company there is no tenant source, so the tenant file written above is left out. The
  // main source adds 5 and 2 bytes, and its latest time is that of the newer file.
  expect(await ask("dev-panel:logs-inventory", { ...SCOPE, companyId: null })).toMatchObject({
    sources: [
      { id: "main", fileCount: 2, totalBytes: 7, latestAt: NOW - 60_000 },
      { id: "agent-global", fileCount: 0, latestAt: null },
    ],
    totalBytes: 7,
  });
  // These would climb out of the accounts folder, add a path level, leave a segment empty or
  // smuggle in a line break. The check rejects them before any folder is read.
  for (const companyId of ["..", "a/b", "", "a\n"]) {
    await expect(ask("dev-panel:logs-inventory", { ...SCOPE, companyId })).rejects.toThrow("Invalid log scope segment");
  }
});

test("an export holds the range's lines by source, and two requests share one dialog", async () => {
  const { shell, write, exportLogs, target, userData } = await setUp();
  // Of four lines two are kept: 10:00 is before the cutoff of 11:00, 11:00 is exactly on it and
  // stays, the blank line only counts towards the total, and a line without a time stays.
  write("main.log", '{"timestamp":"2026-03-01T10:00:00Z"}\r\n{"timestamp":"2026-03-01T11:00:00Z"}\n\nno time\n', 1);
  write("main.old.log", "too old\n", 61);
  write(TENANT_LOG, '{"time":"2026-03-01T09:00:00Z"}\n{"time":"2026-03-01T11:30:00Z"}\n', 30);
  await shell.test.answer("save", target);
  // Both requests start before either is awaited, so the second finds the first still running.
  const [result, second] = await Promise.all([exportLogs("1h"), exportLogs("1h")]);
  const text = readFileSync(target, "utf8");
  expect(result).toEqual({
    status: "saved",
    filePath: target,
    bytesWritten: text.length,
    includedFiles: 2,
    includedLines: 3,
    truncated: false,
  });
  expect(second).toEqual(result);
  // The expected array has one entry, which proves that only one dialog was opened.
  expect(await shell.test.recorded()).toMatchObject([
    { data: { defaultPath: join(userData, "quorell-logs-2026-03-01T12-00-00-000Z.log") } },
  ]);
  expect(text).toContain("\nrange:       1h (since 2026-03-01T11:00:00.000Z)\n");
  expect(text).toContain(
    `lines:       2 included / 4 total\n${"-".repeat(64)}\n{"timestamp":"2026-03-01T11:00:00Z"}\nno time\n\n${"=".repeat(64)}\n[agent-tenant] Agent (a1/c1) (2/2)\n`,
  );
});

test("a file that doesn't fit is skipped for smaller, older ones; nothing to export is said so", async () => {
  const { shell, write, exportLogs, target } = await setUp();
  expect(await exportLogs("all")).toEqual({ status: "empty", reason: "No log files found in the selected range." });
  // The newest file takes 6,000,000 of 10,485,760 bytes. The next would bring the sum to
  // 12,000,000 and is skipped, while the five bytes of the oldest still fit.
  write(AGENT_LOG, "a".repeat(6_000_000), 1);
  write("main.log", "b".repeat(6_000_000), 2);
  write("main.old.log", "small", 3);
  // A null answer stands for a closed dialog. The export after it opens a dialog of its own, so a
  // canceled one doesn't block the next.
  await shell.test.answer("save", null);
  expect(await exportLogs("all")).toEqual({ status: "canceled" });
  await shell.test.answer("save", target);
  expect(await exportLogs("all")).toMatchObject({ includedFiles: 2, truncated: true });
  expect(readFileSync(target, "utf8").includes("\nsmall\n")).toBe(true);
});

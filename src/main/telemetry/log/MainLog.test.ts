/*
 * These tests cover what the main log writes to its file, when that file is rotated, and what the
 * browser log passes on to the main log. The file tests read real files in temporary folders and
 * compare the parsed lines; the browser log writes to a recording logger instead.
 */
import { statSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { expect, test, vi } from "vitest";
import { createRecordingLogger } from "#shared/logging/recordingLogger.fixture.ts";
import { temporaryFolder } from "../../app/temporaryFolder.fixture.ts";
import { createLog, linesIn } from "../diagnostics.fixture.ts";
import { BrowserConsoleLog } from "./BrowserConsoleLog.ts";
import { MAX_LOG_BYTES, rotatedLogPath } from "./logFile.ts";

test("a line says what happened, where, and who was signed in", () => {
  const log = createLog(temporaryFolder(), { now: () => 0 });
  const error = new Error("refused");
  // This listener throws at every line, yet both lines are expected in the file.
  log.subscribeLogLines(() => JSON.parse("{"));
  log.debug("[main] not for the file");
  // The error's message goes to the end, after the 3: "[auth] failed: 3 refused". No context is
  // set yet, so this line has no user.
  log.error("[auth] failed:", error, 3);
  // The profile comes before the first context and must survive it. The empty email is left out of
  // the line.
  log.setLogProfile({ displayName: "Ann", email: "" });
  log.setLogContext({ accountId: "a1", companyId: "c1" });
  // The empty string adds nothing, not even a space at the end.
  log.scope("renderer").info("[page]", { id: 1 }, "");
  const common = {
    timestamp: "1970-01-01T00:00:00.000Z",
    appVersion: "1.2.3",
    runtimeVersion: "9",
    os: { platform: process.platform, arch: process.arch, release: expect.any(String) },
    sessionId: log.sessionId,
  };
  const user = { accountId: "a1", companyId: "c1", displayName: "Ann" };
  expect(linesIn(log.path())).toEqual([
    { ...common, level: "error", source: "main", message: "[auth] failed: 3 refused", stack: error.stack },
    { ...common, level: "info", source: "renderer", message: '[page] {"id":1}', user },
  ]);
});

test("awkward details still give a line, and a file that can't be written no failure", () => {
  const log = createLog();
  const circular: Record<string, unknown> = {};
  circular.self = circular;
  // JSON.stringify throws on a circular object and on a bigint, so both take the fallback; the
  // nested error needs the replacer.
  log.warn("[main]", circular, 5n, { error: new Error("inner") });
  expect(linesIn(log.path())[0]?.message).toContain(
    '{"self":"[Circular]"} "5" {"error":{"name":"Error","message":"inner"',
  );
  // A file stands where the folder should be, so the append fails.
  expect(() => createLog(join(log.path(), "below-a-file")).error("[main] lost")).not.toThrow();
});

test("a full file replaces the rotated one", () => {
  const log = createLog();
  writeFileSync(rotatedLogPath(log.path()), "older");
  // Ten bytes are left, fewer than any log line takes. The next line must therefore start a new
  // file.
  writeFileSync(log.path(), Buffer.alloc(MAX_LOG_BYTES - 10));
  log.info("[main] next");
  // The rotated file has the size of the full one, so its former content "older" is gone.
  expect(statSync(log.path().replace("main.log", "main.old.log")).size).toBe(MAX_LOG_BYTES - 10);
  expect(linesIn(log.path())).toMatchObject([{ message: "[main] next" }]);
});

// Each row holds a message, its details, then the message and the details that the main log should
// get; undefined at the end means no details at all.
test.each([
  ["[browser-mode/proxy] env s1 listening on 127.0.0.1:1", undefined, "[browser-mode/proxy] listening", undefined],
  ["[browser-mode/proxy] env s1 gone", ["list"], "[browser-mode/proxy] stopped", undefined],
  [
    "[browser-mode] store Ann's shop closed by user",
    { closeSource: "user_request", profileDir: "/home/ann", pid: 7, signal: null, count: null, code: "text" },
    "[browser-mode] store closed",
    { closeSource: "user_request", pid: 7, signal: null },
  ],
  ["[a]", { hostname: "shop.example/?q=1", operation: 1, constructor: 1, route: "direct" }, "[a]", undefined],
  ["[a]", { hostname: "[::1]", operation: "cookies:get" }, "[a]", { hostname: "[::1]", operation: "cookies:get" }],
  [
    "[a]",
    Object.assign(new Error("https://private"), { code: "epipe" }),
    "[a]",
    { errorName: "Error", errorCode: "EPIPE", causeCode: null },
  ],
])("the main log gets %s without what names a store", (message, details, shown, kept) => {
  const log = createRecordingLogger();
  const browserLog = new BrowserConsoleLog(() => {});
  browserLog.mirrorInto(log);
  browserLog.logBrowserMode("log", message, details);
  // The browser level "log" arrives as "info".
  expect(log.lines).toEqual([{ level: "info", message: `[browser-mode] ${shown}`, details: kept ? [kept] : [] }]);
});

test("the browser log keeps 2000 entries, and reports the errors among them", async () => {
  const capture = vi.fn();
  const browserLog = new BrowserConsoleLog(capture);
  const error = new Error("crashed");
  browserLog.logBrowserMode("error", "first", error);
  // With "first" that makes 2001 entries, so "first" drops out and "entry 0" leads. The warnings
  // carry the same error, but only the entry of level "error" is captured.
  for (let n = 0; n < 2000; n++) browserLog.logBrowserMode("warn", `entry ${n}`, error);
  expect(browserLog.getBrowserConsoleLog()[0]?.message).toBe("entry 0");
  // The capture runs in a promise callback, after logBrowserMode has returned, hence the polling.
  await expect.poll(() => capture.mock.calls).toEqual([[error]]);
});

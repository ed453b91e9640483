/*
 * Starts whole desktops through the fixture and checks the replies to their requests, the lines
 * they log, the blockers held and the files left on disk. With `holdInfrastructure` the gate stays
 * closed until a test opens or fails it, so what happens before, at and after start-up can be told
 * apart. A restart is a second desktop on the first one's user-data folder.
 */
import { mkdirSync, readdirSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { expect, test, vi } from "vitest";
import { type Desktop, startDesktop } from "../windows/desktop.fixture.ts";

const GET = "system:keep-awake:get-enabled";
const SET = "system:keep-awake:set-enabled";

/**
 * Asks only about ids 1 to 4, so a blocker with another id goes uncounted. Two held at once give
 * 2, which shows a blocker that was taken twice.
 */
const blockersHeld = ({ shell }: Desktop) => [1, 2, 3, 4].filter((id) => shell.power.isBlocking(id)).length;

/** Nothing can be renamed over a folder, not even by root. */
function makeUnwritable(path: string): void {
  // The file has to go first, since `mkdirSync` throws on an existing path; `force` accepts that
  // there may be none.
  rmSync(path, { force: true });
  mkdirSync(path);
}

test("locale and identity answer at once; keep-awake waits for the profile", async () => {
  const { ask, infrastructure } = await startDesktop({ holdInfrastructure: true });
  const answered = vi.fn();
  // Not awaited, because it can't settle before the gate opens. The two full requests below give
  // it the time to answer too early if it would.
  const waiting = ask(GET).then(answered);
  expect(await ask("system:get-locale")).toMatch(/^en/);
  expect(await ask("system:get-app-identity")).toMatchObject({ deviceId: "d" });
  expect(answered).not.toHaveBeenCalled();
  infrastructure.open();
  await waiting;
  expect(answered).toHaveBeenCalledWith(false);
});

test("a failed start-up fails the requests that wait for it", async () => {
  const { ask, infrastructure } = await startDesktop({ holdInfrastructure: true });
  infrastructure.fail(new Error("no database"));
  await expect(ask(GET)).rejects.toThrow("no database");
});

test("a session that fails to start fails the inbox's requests, and leaves keep-awake working", async () => {
  const { ask, inbox, logged } = await startDesktop({ authFailure: new Error("no session") });
  await expect(inbox("getContext")).rejects.toThrow("no session");
  expect(logged()).toContain("[inbox-notifications] auth initialization failed");
  expect(await ask(SET, true)).toBe(true);
});

test("no blocker is started after the quit", async () => {
  const desktop = await startDesktop({
    holdInfrastructure: true,
    // The stored choice is on, so a controller that did start would take a blocker. Without this
    // file the zero below would prove nothing.
    prepare: ({ paths }) => writeFileSync(paths.keepAwakePath, '{"enabled":true}'),
  });
  desktop.shell.app.quit();
  await expect.poll(desktop.shell.exitCode).toBe(0);
  desktop.infrastructure.open();
  await expect.poll(desktop.logged).toEqual(["[keep-awake] initialization failed"]);
  expect(blockersHeld(desktop)).toBe(0);
});

test("keep-awake holds one blocker, releases it at the quit, and is on again at the next start", async () => {
  const first = await startDesktop();
  await expect(first.ask(SET, "yes")).rejects.toThrow();
  // The elements are evaluated in order, so the count is taken after both requests. Turning on
  // twice must not add a second blocker.
  expect([await first.ask(SET, true), await first.ask(SET, true), blockersHeld(first)]).toEqual([true, true, 1]);
  await first.shell.test.clickTray("Quit Korvane");
  expect(blockersHeld(first)).toBe(0);

  const second = await startDesktop({ userData: first.paths.userDataDir });
  expect([await second.ask(GET), await second.ask(SET, false), blockersHeld(second)]).toEqual([true, false, 0]);
  expect(readFileSync(second.paths.keepAwakePath, "utf8")).toBe('{"enabled":false}');
});

test.each([true, false])("keep-awake stays %s when its file can't be written", async (before) => {
  const desktop = await startDesktop();
  await desktop.ask(SET, before);
  // Done after the first write has succeeded, so that only the change to `!before` fails.
  makeUnwritable(desktop.paths.keepAwakePath);
  await expect(desktop.ask(SET, !before)).rejects.toThrow();
  // `Number(before)` is the count expected: true gives 1 blocker, false gives 0. The answer and
  // the real blocker must agree after the failure.
  expect([await desktop.ask(GET), blockersHeld(desktop)]).toEqual([before, Number(before)]);
  // The one entry is the folder made above; a temporary file left by the failed write would show
  // up as a second.
  expect(readdirSync(desktop.paths.userDataDir)).toEqual(["keep-awake.json"]);
});

test("keep-awake is off while the system refuses, and can be turned on later", async () => {
  const { ask, shell } = await startDesktop({
    prepare({ shell, paths }) {
      writeFileSync(paths.keepAwakePath, '{"enabled":true}');
      vi.spyOn(shell.power, "startBlocker").mockImplementation(() => {
        throw new Error("refused");
      });
    },
  });
  await expect(ask(SET, true)).rejects.toThrow("refused");
  expect(await ask(GET)).toBe(false);
  vi.mocked(shell.power.startBlocker).mockRestore();
  expect(await ask(SET, true)).toBe(true);
});

// Each content goes into both files, so the first carries the keys of both. It parses but has a
// string for a boolean, and is passed over without a log line; the second doesn't parse and is
// logged once for each file.
test.each([
  { content: '{"enabled":"true","schemaVersion":2,"systemNotificationsEnabled":false}', logged: [] },
  {
    content: "{",
    logged: ["[keep-awake] failed to read preference", "[inbox-notifications] failed to read preferences"],
  },
])("files that hold $content read as the defaults", async ({ content, logged }) => {
  const desktop = await startDesktop({
    prepare({ paths }) {
      for (const path of [paths.keepAwakePath, paths.notificationPreferencesPath]) writeFileSync(path, content);
    },
  });
  expect([await desktop.ask(GET), await desktop.inbox("getEnabled"), desktop.logged()]).toEqual([false, true, logged]);
});

test("the notification switch is kept, and stays as it was when its file can't be written", async () => {
  const first = await startDesktop();
  await first.inbox("setEnabled", false);

  const { inbox, paths, recorded } = await startDesktop({ userData: first.paths.userDataDir });
  makeUnwritable(paths.notificationPreferencesPath);
  await expect(inbox("setEnabled", true)).rejects.toThrow();
  // False shows both that the first desktop's choice was read back and that the failed change
  // didn't take hold.
  expect([await inbox("getEnabled"), await recorded("notification")]).toEqual([false, []]);
});

/*
 * Keeps a backup unfinished with a promise that the test controls, and watches what a quit does
 * meanwhile. The first test records in which order backup and quit complete for each answer; the
 * second lets the session end while the question is still open.
 */
import { createTestShell } from "@korvane/shell/testing";
import { expect, test, vi } from "vitest";
import { createRecordingLogger } from "#shared/logging/recordingLogger.fixture.ts";
import { RunningBackups } from "./RunningBackups.ts";

const [WAIT, CLOSE] = [0, 1];

test.each([
  ["waits for the backup", WAIT, ["backup", "quit"]],
  ["ends it", CLOSE, ["quit", "backup"]],
])("a quit while a backup is made asks once, and then %s", async (_, answer, expected) => {
  const { dialogs, test: desktop } = createTestShell();
  const endOfSession = new AbortController().signal;
  const backups = new RunningBackups({ dialogs, getLanguage: () => "en", endOfSession, log: createRecordingLogger() });
  // With nothing running, letEnd returns before it would ask, so no dialog is recorded.
  await backups.letEnd();
  expect(await desktop.recorded()).toEqual([]);

  await desktop.answer("message", answer);
  const story: string[] = [];
  let finish = () => {};
  const file = new Promise<void>((resolve) => {
    finish = resolve;
  });
  const making = backups.make(() => file).then(() => story.push("backup"));
  const quitting = Promise.all([backups.letEnd(), backups.letEnd()]).then(() => story.push("quit"));
  await expect.poll(() => desktop.recorded()).toMatchObject([{ data: { title: "A backup is being made" } }]);
  // Gives a quit that doesn't wait the time to complete first; without the pause, finish could
  // overtake it and blur the order.
  await new Promise((resolve) => setTimeout(resolve, 20));
  finish();
  await Promise.all([making, quitting]);
  expect(story).toEqual(expected);
});

test("the end of the session waits for no answer, be the question there already or not", async () => {
  const shown = vi.fn(() => new Promise<never>(() => {}));
  const sessionEnd = new AbortController();
  const backups = new RunningBackups({
    dialogs: { message: shown },
    getLanguage: () => "en",
    endOfSession: sessionEnd.signal,
    log: createRecordingLogger(),
  });
  // Neither this backup nor the dialog ever settles, so only the abort can release the quit.
  void backups.make(() => new Promise(() => {}));
  const quitting = backups.letEnd();
  sessionEnd.abort();
  await quitting;
  // The signal is aborted by now, so this call returns before asking and the count stays at one.
  await backups.letEnd();
  expect(shown).toHaveBeenCalledTimes(1);
});

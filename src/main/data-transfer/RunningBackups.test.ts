import { createTestShell } from "@korvane/shell/testing";
import { expect, test } from "vitest";
import { createRecordingLogger } from "#shared/logging/recordingLogger.fixture.ts";
import { RunningBackups } from "./RunningBackups.ts";

const [WAIT, CLOSE] = [0, 1];

test.each([
  ["waits for the backup", WAIT, ["backup", "quit"]],
  ["ends it", CLOSE, ["quit", "backup"]],
])("a quit while a backup is made asks once, and then %s", async (_, answer, expected) => {
  const { dialogs, test: desktop } = createTestShell();
  const backups = new RunningBackups({ dialogs, getLanguage: () => "en", log: createRecordingLogger() });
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
  await new Promise((resolve) => setTimeout(resolve, 20));
  finish();
  await Promise.all([making, quitting]);
  expect(story).toEqual(expected);
});

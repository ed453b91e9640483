import { ShellUnavailableError } from "@korvane/shell";
import { createTestShell } from "@korvane/shell/testing";
import { expect, test } from "vitest";
import { createRecordingLogger } from "#shared/logging/recordingLogger.fixture.ts";
import { showStartupFailedDialog } from "./startupFailedDialog.ts";

test("without a Chromium that can be used, the box says in the user's language how to install one", async () => {
  const shell = createTestShell();
  await shell.test.set({ locale: "zh-CN" });
  await shell.test.answer("message", 0);
  const failure = new ShellUnavailableError("windows", "Chromium is needed");
  await expect(showStartupFailedDialog(failure, shell, createRecordingLogger())).rejects.toThrow("exited with code 1");
  expect(await shell.test.recorded()).toMatchObject([
    { data: { message: expect.stringMatching(/^Chromium 需要.*\n\nsudo .*\nsudo apt-get install chromium$/) } },
  ]);
});

import { join } from "node:path";
import { createTestShell } from "@korvane/shell/testing";
import { expect, test } from "vitest";
import { createRecordingLogger } from "#shared/logging/recordingLogger.fixture.ts";
import { temporaryFolder } from "../temporaryFolder.fixture.ts";
import { MissingSoftwareNotices } from "./MissingSoftwareNotices.ts";

const KEYRING = { feature: "keyring", installCommand: "install keyring" } as const;
const DIALOGS = { feature: "dialogs", installCommand: "install dialogs" } as const;

function startIn(folder: string) {
  const shell = createTestShell();
  const keyringNoticePath = join(folder, "notice.json");
  const log = createRecordingLogger();
  const notices = new MissingSoftwareNotices({ shell, keyringNoticePath, getLanguage: () => "zh-CN", log });
  return { notices, desktop: shell.test };
}

test("a missing keyring gets one box in the user's language, and none at later starts", async () => {
  const folder = temporaryFolder();
  const first = startIn(folder);
  await first.desktop.answer("message", 0);
  await Promise.all([first.notices.tell(KEYRING), first.notices.tell(KEYRING)]);
  expect(await first.desktop.recorded()).toMatchObject([
    { kind: "dialog", data: { title: "Korvane 无法保持登录状态", detail: expect.stringContaining("install keyring") } },
  ]);

  const second = startIn(folder);
  await second.notices.tell(KEYRING);
  expect(await second.desktop.recorded()).toEqual([]);
});

test.each([KEYRING, DIALOGS])(
  "without dialogs, $feature is told of by the first notification that shows",
  async (it) => {
    const { notices, desktop } = startIn(temporaryFolder());
    await desktop.set({ notifications: false });
    await notices.tell(it);
    await desktop.set({ notifications: true });
    void notices.tell(it);
    void notices.tell(it);
    expect((await desktop.recorded()).filter(({ kind }) => kind === "notification")).toMatchObject([
      { data: { body: expect.stringContaining(it.installCommand) } },
    ]);
  },
);

/*
 * Drives the data transfer page through its visible controls, with the bridge to the main process
 * answering as each test lays down. showDataTransfer sets up an idle device on which a file is
 * always chosen; a test then overrides single answers before it presses a button. The first four
 * tests cover the export, from what it sends to how it reports its end, and the last one walks
 * through the import.
 */
import { screen } from "@testing-library/react";
import { userEvent } from "@testing-library/user-event";
import { expect, test } from "vitest";
import { getSessionScope } from "../../../shell/state/sessionScope.ts";
import { settle, showSettings } from "../settingsPage.fixture.tsx";

/**
 * 1.5 * 1024 * 1024 bytes are shown as "1.5 MB". The counts differ from each other, so that a
 * mix-up would show in the text.
 */
const ESTIMATE = {
  totalBytes: 1.5 * 1024 * 1024,
  fileCount: 30,
  accountCount: 1,
  companyCount: 2,
  browserProfileCount: 3,
  downloadFileCount: 4,
};
const FILE = { id: "p1", displayName: "mine.zip" };

const button = (name: string) => screen.getByRole("button", { name });
/**
 * Settles after the click, so that the promises behind a button have had their effect before a
 * test looks at the page.
 */
const press = async (name: string) => {
  await userEvent.click(button(name));
  await settle();
};

/**
 * No store browser runs and no agent session exists, so an export starts without a question unless
 * a test says otherwise.
 */
const showDataTransfer = () =>
  showSettings("data-transfer", undefined, ({ bridge }) => {
    // The answer depends on the switch: without downloads it is 1536 bytes, which is 1.5 KB and is
    // shown rounded as "2 KB".
    bridge("scanExport").mockImplementation(async ({ includeDownloads }) =>
      includeDownloads ? ESTIMATE : { ...ESTIMATE, totalBytes: 1536, downloadFileCount: 0 },
    );
    bridge("getSnapshot").mockResolvedValue({ runtimes: [] });
    bridge("getSessionList").mockResolvedValue({ items: [] });
    bridge("pickExportPath").mockResolvedValue(FILE);
    bridge("pickImportPath").mockResolvedValue(FILE);
  });

test("an export takes along the page's own settings, but no stray entry that would fail it", async () => {
  const { bridge, toasts } = await showDataTransfer();
  expect(screen.getByText(/^Folders that you chose for a chat .* are not included/)).toBeVisible();
  expect(screen.getByText("1 account · 2 companies · 30 files · 1.5 MB")).toBeVisible();
  await userEvent.click(screen.getByRole("switch", { name: "Include downloaded files" }));
  expect(await screen.findByText("1 account · 2 companies · 30 files · 2 KB")).toBeVisible();

  // Of these entries just the first language and the first layout may reach the backup. The others
  // have a value or a key that the schema turns down, or, like "{broken", aren't even JSON.
  for (const [key, value] of Object.entries({
    "korvane.language.c1": "zh-CN",
    "korvane.language.c2": "de",
    "korvane.language.c1.old": "en",
    "korvane.workbench-layout.a1.c1": '{"railMode":"ai"}',
    "korvane.workbench-layout.a1.c2": "{broken",
    "korvane.workbench-layout.a1.c3": "[1]",
    "korvane.workbench-layout.a1": "{}",
    "korvane.notifications.api-origin": "http://127.0.0.1",
  }))
    localStorage.setItem(key, value);
  const whole = { skippedFileCount: 0, skippedLinkTargets: [] };
  // One answer for each of the first three exports: skipped files, a skipped link, and a complete
  // backup.
  bridge("exportData")
    .mockResolvedValueOnce({ ...whole, skippedFileCount: 3 })
    .mockResolvedValueOnce({ ...whole, skippedLinkTargets: ["/mnt/data"] })
    .mockResolvedValueOnce(whole);
  await press("Export local data");
  // The switch was turned off above, hence includeDownloads is false. The layout arrives as an
  // object, not as the JSON text from the storage.
  expect(bridge("exportData").mock.calls).toEqual([
    [
      {
        backupPathId: "p1",
        includeDownloads: false,
        rendererPreferences: {
          language: { "korvane.language.c1": "zh-CN" },
          workbenchLayout: { "korvane.workbench-layout.a1.c1": { railMode: "ai" } },
        },
      },
    ],
  ]);
  await press("Export local data");
  await press("Export local data");
  // Null means that no file was chosen. The fourth export then ends without a toast, so the list
  // below has three entries for four presses.
  bridge("pickExportPath").mockResolvedValue(null);
  await press("Export local data");
  const partial = "Export completed with skipped files";
  expect(toasts).toEqual([partial, partial, "Local data exported."]);
  // Giving up the file choice must free the button as well.
  expect(button("Export local data")).not.toHaveAttribute("aria-busy");
});

// Both outcomes have to open a dialog, as a toast could pass unread.
test("that a backup has failed, or lacks all of a company, can be read until it is closed", async () => {
  const { bridge } = await showDataTransfer();
  bridge("exportData").mockRejectedValueOnce(new Error("EBUSY"));
  await press("Export local data");
  expect(screen.getByRole("dialog")).toHaveTextContent("Export not completed");
  await press("Close");
  // A single skipped company is enough for the dialog; skipped files alone would give a toast, as
  // in the test before.
  bridge("exportData").mockResolvedValue({ skippedFileCount: 1, skippedCompanyCount: 1, skippedLinkTargets: [] });
  await press("Export local data");
  expect(screen.getByRole("dialog")).toHaveTextContent(/All chats.* of 1 company are missing/);
  await press("Close");
});

// Each row makes one of the two questions in isWorkRunning answer yes, while the other keeps its
// idle answer.
test.each([
  ["a store is open", "getSnapshot", { runtimes: [{ status: "running" }] }],
  ["the agent works", "getSessionList", { items: [{ status: "in_progress" }] }],
])("an export asks first when %s", async (_, method, answer) => {
  const { bridge } = await showDataTransfer();
  // Set after the page has been shown, which works because the question is asked at the click.
  bridge(method).mockResolvedValue(answer);
  bridge("exportData").mockResolvedValue({ skippedFileCount: 0, skippedLinkTargets: [] });
  await press("Export local data");
  await press("Cancel");
  expect(bridge("exportData")).not.toHaveBeenCalled();
  // Cancelling leaves nothing behind: the next press asks again, and the confirmed export runs
  // once.
  await press("Export local data");
  await press("Export anyway");
  expect(bridge("exportData")).toHaveBeenCalledOnce();
});

test("a running export is still shown as such when the agent's restart has built the page anew", async () => {
  const { bridge, buildAnew, toasts } = await showDataTransfer();
  // Held open by the test, so that the page can be rebuilt while the export is still under way.
  const exporting = Promise.withResolvers();
  bridge("exportData").mockReturnValue(exporting.promise);
  await userEvent.click(screen.getByRole("switch", { name: "Include downloaded files" }));
  await press("Export local data");
  await buildAnew();
  expect(button("Export local data")).toHaveAttribute("aria-busy");
  // Its default is on, so being off proves that the choice came from the running export.
  expect(screen.getByRole("switch", { name: "Include downloaded files" })).not.toBeChecked();
  // Must do nothing, which the single call to exportData confirms at the end.
  await press("Export local data");
  exporting.resolve({ skippedFileCount: 0, skippedLinkTargets: [] });
  await settle();
  expect(button("Export local data")).not.toHaveAttribute("aria-busy");
  expect([toasts, bridge("exportData").mock.calls.length]).toEqual([["Local data exported."], 1]);
});

test("only a validated and acknowledged file can be imported, and another one starts afresh", async () => {
  const { bridge } = await showDataTransfer();
  const acknowledgement = screen.getByRole("switch", { name: /^I understand/ });
  // The signed-in account, against which the preview's accounts are compared.
  const accountIds = [getSessionScope()?.accountId];
  const preview = {
    ...ESTIMATE,
    accountIds,
    missingAccountIds: [] as unknown[],
    backupSha256: "abc",
    requiresReplace: false,
    skippedSymlinkCount: 0,
  };
  // An empty backup: the own account is missing from it, yet neither account warning may appear,
  // as there is no foreign account and no colleague is lacking.
  bridge("preflightImport").mockResolvedValueOnce({
    ...preview,
    accountCount: 0,
    accountIds: [],
    missingAccountIds: accountIds,
  });
  await press("Select backup file");
  expect(screen.queryByText(/another account|lacks an account/)).toBeNull();
  bridge("preflightImport").mockResolvedValueOnce(preview);
  await press("Select backup file");
  expect(screen.getByText(/^This device has no transferable data/)).toBeVisible();
  expect(screen.queryByText(/another account/)).toBeNull();
  await userEvent.click(acknowledgement);
  expect(button("Import and restart")).toBeEnabled();

  // The second file is picked but fails validation. Its name stays in the field, while the
  // acknowledgement given for the first file is gone.
  bridge("preflightImport").mockRejectedValueOnce(new Error("Backup is damaged"));
  bridge("pickImportPath").mockResolvedValueOnce({ id: "p2", displayName: "other.zip" });
  await press("Select backup file");
  expect(screen.getByRole("dialog")).toHaveTextContent("Unable to validate backup file");
  await press("Close");
  expect(screen.getByRole("textbox", { name: "Backup file" })).toHaveValue("other.zip");
  expect([acknowledgement, button("Import and restart")]).toSatisfy((controls) => controls.every(isDisabled));

  // An open store is needed for the note that store browsers will close.
  bridge("getSnapshot").mockResolvedValue({ runtimes: [{ status: "running" }] });
  // Brings up all the warnings at once: a foreign account, a missing colleague beside the own
  // account, a replacement and 2 skipped links.
  bridge("preflightImport").mockResolvedValueOnce({
    ...preview,
    accountIds: ["a colleague"],
    missingAccountIds: [...accountIds, "another colleague"],
    requiresReplace: true,
    skippedSymlinkCount: 2,
  });
  await press("Select backup file");
  expect(screen.getByText(/will replace this device's transferable data\.$/)).toBeVisible();
  expect(screen.getByText(/^2 symbolic links/)).toBeVisible();
  expect(screen.getByText(/another account/)).toBeVisible();
  expect(screen.getByText(/^The backup lacks an account/)).toBeVisible();
  expect(screen.getByText(/^Open store browsers will close/)).toBeVisible();
  bridge("importData").mockRejectedValueOnce(new Error("Backup changed after preview"));
  await userEvent.click(acknowledgement);
  await press("Import and restart");
  expect(screen.getByRole("dialog")).toHaveTextContent("Import not completed");
  await press("Close");
  // Works without a new acknowledgement, so a failed import must lead back to the confirmed state.
  await press("Import and restart");
  expect(screen.getByText(/^Import is prepared/)).toBeVisible();
  // The file is "p1" again, since "p2" was answered once. The checksum of the preview goes along,
  // which ties the import to the content that was shown.
  expect(bridge("importData").mock.lastCall).toEqual([{ backupPathId: "p1", expectedBackupSha256: "abc" }]);
});

const isDisabled = (control: HTMLElement) => control.matches(":disabled");

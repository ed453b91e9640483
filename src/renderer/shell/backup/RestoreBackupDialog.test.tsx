/*
 * Drives the restore dialog through a scripted bridge, from picking a file to a running import,
 * and checks the wording of failures apart from the dialog. The dialog tests depend on order: a
 * bridge answer must be set before the click that asks for it.
 */
import { act, render, screen } from "@testing-library/react";
import { userEvent } from "@testing-library/user-event";
import { expect, test, vi } from "vitest";
import { lackOfRoomBeside } from "#shared/dataTransfer/lackOfRoom.ts";
import { translate } from "../../i18n/i18n.ts";
import { scriptPage } from "../scriptedPage.fixture.tsx";
import { classifyExportError, classifyImportError, describeBackupImportFailure } from "./backupFailures.ts";
import { RestoreBackupDialog } from "./RestoreBackupDialog.tsx";

const PREVIEW = {
  backupSha256: "abc",
  accountCount: 1,
  missingAccountIds: ["a2"],
  companyCount: 2,
  fileCount: 30,
  skippedSymlinkCount: 0,
};

const button = (name: string) => screen.getByRole("button", { name });

function openDialog() {
  const page = scriptPage();
  page.bridge("pickImportPath").mockResolvedValue({ id: "p1", displayName: "backup.zip" });
  const onClose = vi.fn();
  render(<RestoreBackupDialog open onClose={onClose} />);
  return { ...page, closed: () => onClose.mock.calls.length };
}

test("imports the previewed file once it is confirmed, can try again after a failure, and not back out", async () => {
  const page = openDialog();
  page.bridge("preflightImport").mockResolvedValue(PREVIEW);
  await userEvent.click(button("Select backup file"));
  expect(button("Import and restart")).toBeDisabled();

  // A picker that is cancelled answers null. The earlier preview must survive that, which the
  // summary below shows.
  page.bridge("pickImportPath").mockResolvedValue(null);
  await userEvent.click(button("Change backup file"));
  expect(screen.getByText("1 account · 2 companies · 30 files")).toBeVisible();
  expect(screen.getByText(/^The backup lacks an account/)).toBeVisible();

  // Rejects one call, so the second attempt further down gets past this failure.
  page.bridge("importData").mockRejectedValueOnce(new Error("ENOSPC"));
  await userEvent.click(screen.getByRole("checkbox"));
  await userEvent.click(button("Import and restart"));
  expect(await screen.findByText("Import not completed")).toBeVisible();
  await userEvent.click(button("Close"));
  // The tick has outlived the failure, so the button works at once. The second click of the pair
  // finds it disabled: one failed call and one from the double click make the two expected below.
  await userEvent.dblClick(await screen.findByRole("button", { name: "Import and restart" }));
  expect(page.bridge("importData").mock.calls).toEqual(
    Array(2).fill([{ backupPathId: "p1", expectedBackupSha256: "abc" }]),
  );
  // Success doesn't leave the importing state either, so this holds whether or not the call has
  // been answered.
  expect(button("Cancel")).toBeDisabled();
  await userEvent.keyboard("{Escape}");
  expect(page.closed()).toBe(0);
});

test("a preview that comes after the dialog was closed is dropped", async () => {
  const page = openDialog();
  // Held open by hand, so that closing surely comes before the answer.
  const preview = Promise.withResolvers();
  page.bridge("preflightImport").mockReturnValue(preview.promise);
  await userEvent.click(button("Select backup file"));
  await userEvent.click(screen.getByText("Cancel"));
  await act(async () => preview.resolve(PREVIEW));
  expect(button("Select backup file")).not.toHaveAttribute("aria-busy");
});

test("the first matching phrase names a failure", () => {
  // The first three all contain "backup", which alone would make them "invalid". They get their
  // own kinds because that broad rule comes last.
  const imports = ["Backup changed after preview", "Selected backup location is invalid", "Backup is odd", "?"];
  expect(imports.map(classifyImportError)).toEqual(["changed", "unavailable", "invalid", "unknown"]);
  // The second entry matches two rules, "enospc" and "file already exists", and the latter is
  // listed first. The plain object shows that a message is enough without an Error, and 7 that a
  // value without one falls through to "unknown".
  const exports = [
    { message: "EBUSY" },
    new Error("enospc: file already exists"),
    new Error("EFBIG: file too large, write"),
    new Error("EROFS: read-only file system, access '/media/stick'"),
    7,
  ];
  expect(exports.map(classifyExportError)).toEqual([
    "dataBusy",
    "destinationExists",
    "tooLarge",
    "destinationUnavailable",
    "unknown",
  ]);
});

test.each([
  ["Draft save cancelled", /could not be saved.*Your backup file is fine/],
  ["An import is already pending restart", /already waiting for the next start/],
  ["Backup exceeds the compression-ratio limit", /would unpack to far more data/],
  [
    `Error: ${lackOfRoomBeside(["/data/rollback/1"])}`,
    /not enough available storage.* in \/data\/rollback\/1\. It holds everything .* move it to another disk first/,
  ],
])("a refusal says its own reason: %s", (message, description) => {
  // The compression-ratio message also matches the "tooLarge" rule, so this case proves that a
  // refusal's own words come first.
  const failure = describeBackupImportFailure(new Error(message), "import", translate);
  expect(failure.description).toMatch(description);
});

/*
 * Runs the whole update interface against a scripted page: `say` plays an event, `page.bridge`
 * sets or inspects the answer to a call, and the tests read what is then on the screen. The store
 * is shared by all tests, so it is set back before anything is drawn. The answer to a call has to
 * be set before the click that makes it. The tests cover the banner for optional updates, its
 * notes and failures, and the mandatory dialog.
 */
import { QueryClientProvider } from "@tanstack/react-query";
import { render, screen, waitFor } from "@testing-library/react";
import { userEvent } from "@testing-library/user-event";
import { beforeEach, expect, test, vi } from "vitest";
import type { UpdateSnapshot } from "#shared/update/updateRecords.ts";
import { queryClient, rereadQueries } from "../shell/operations/queryClient.ts";
import { scriptPage } from "../shell/scriptedPage.fixture.tsx";
import { UpdateUiRoot } from "./UpdateUiRoot.tsx";
import { NO_UPDATE } from "./updateView.ts";
import { useUpdateStore } from "./useUpdateStore.ts";

const OFFER = { version: "2.0.0", updateSessionId: "s1" };
const LINKS = { website: "https://korvane.example/en/download/" };

let page: ReturnType<typeof scriptPage>;
let user: ReturnType<typeof userEvent.setup>;
beforeEach(() => {
  // `true` replaces the whole state; a merge could let fields from the test before live on.
  useUpdateStore.setState(NO_UPDATE, true);
  // Has to come before `render`, as the root starts to follow updates as soon as it mounts.
  page = scriptPage();
  vi.spyOn(console, "error").mockImplementation(() => {});
  user = userEvent.setup();
  render(
    <QueryClientProvider client={queryClient}>
      <UpdateUiRoot />
    </QueryClientProvider>,
  );
});

const say = (name: string, payload: object) => page.emit(name, payload);
const click = (name: string) => user.click(screen.getByRole("button", { name }));
const button = (name: string) => screen.queryByRole("button", { name });
/**
 * The given fields come last, so a test can override revision 1, which matters where two snapshots
 * follow each other.
 */
const snapshot = (fields: Partial<UpdateSnapshot>) =>
  say("onStateChanged", { revision: 1, mandatory: false, ...fields });

test("an optional update is offered, downloaded and installed; each refusal ends in words and a way on", async () => {
  await say("onUpdateAvailable", { ...OFFER, mandatory: false });
  screen.getByText("New update available");
  page.bridge("download").mockResolvedValueOnce({ status: "busy" });
  await click("Download update");
  expect(page.bridge("download")).toHaveBeenCalledWith("s1");
  // A refusal that is an answer, not an exception, ends in the failure card too, whose Retry asks
  // for the download again.
  await screen.findByText("Update is already in progress");

  page.bridge("download").mockResolvedValueOnce({ status: "accepted" });
  await click("Retry");
  await say("onDownloadProgress", { percent: 41.6, transferred: 4, total: 10, bytesPerSecond: 1 });
  expect(screen.getByRole("progressbar").getAttribute("aria-valuenow")).toBe("42");

  await say("onUpdateDownloaded", { ...OFFER, mandatory: false, releaseNotes: "" });
  // Here the call itself fails, which is also reported under a code.
  page.bridge("install").mockRejectedValueOnce(new Error("No such channel"));
  await click("Restart now");
  await screen.findByText("Installation failed");
  expect(page.reports()).toMatchObject([{ code: "UPDATE_INSTALL_COMMAND_FAILED" }]);
  // The same version offered again must not cover the failure.
  await say("onUpdateAvailable", { ...OFFER, mandatory: false });
  screen.getByText("Installation failed");
});

test("the card says that a restart closes store browsers, for as long as one is open", async () => {
  page.bridge("getSnapshot").mockResolvedValue({ runtimes: [] });
  await say("onUpdateDownloaded", { ...OFFER, mandatory: false, releaseNotes: "" });
  const note = () => screen.queryByText(/^Open store browsers will close/);
  // The event is the same both times and only the snapshot differs, so the note has to follow what
  // is read anew, not the event's type.
  for (const runtimes of [[{ status: "running" }], []]) {
    page.bridge("getSnapshot").mockResolvedValue({ runtimes });
    await say("onEvent", { type: "runtime:running" });
    expect(Boolean(note())).toBe(runtimes.length > 0);
  }
});

test("the card says that a restart stops the agent, unless that only waits for an answer", async () => {
  // One session in progress is enough, even beside one that waits.
  page.bridge("getSessionList").mockResolvedValue({ items: [{ status: "waiting" }, { status: "in_progress" }] });
  await say("onUpdateDownloaded", { ...OFFER, mandatory: false, releaseNotes: "" });
  const note = await screen.findByText(/^The Agent is working/);
  page.bridge("getSessionList").mockResolvedValue({ items: [{ status: "waiting" }] });
  // Asks again at once; the card itself would do so only after six seconds.
  await rereadQueries(["agent-working"]);
  await waitFor(() => expect(note).not.toBeInTheDocument());
});

test("update information that nobody could read is asked for again, until there is something to download", async () => {
  await say("onUpdateError", { code: "manifest-invalid", mandatory: false, diagnosticId: "a1", message: "" });
  await screen.findByText(/^Update information is unavailable/);
  page.bridge("check").mockResolvedValueOnce({ status: "error", message: "ENOTFOUND" });
  await click("Retry");
  await screen.findByText(/^Korvane could not reach the update service/);
  // The id came with the first error and has to outlive the failed check.
  screen.getByText("Support reference: a1");

  page.bridge("check").mockResolvedValueOnce({ status: "available", version: "2.0.0" });
  await click("Retry");
  await say("onUpdateAvailable", { ...OFFER, mandatory: false });
  await click("Download update");
  // Neither retry led to a download, as the session id came only with the offer; the one call is
  // from the last click.
  expect(page.bridge("download").mock.calls).toEqual([["s1"]]);
});

test("an older snapshot changes nothing, and a failed check of an optional update isn't shown", async () => {
  await snapshot({ revision: 7, phase: "downloaded", ...OFFER });
  // Revision 5 comes after 7 and is dropped; if taken, it would put the card back to the download.
  await snapshot({ revision: 5, phase: "downloading", ...OFFER });
  screen.getByText("Update ready");
  await say("onUpdateError", { code: "network", mandatory: false, message: "" });
  screen.getByText("Update ready");
  await click("Later");
  expect(screen.queryByText("Update ready")).toBeNull();
});

test.each([
  ["restart-required", "Update Required", ["Quit"]],
  ["handoff-pending", "Installation is taking longer", ["Quit"]],
  [undefined, "Update Required", ["Quit", "Retry"]],
] as const)(
  "a mandatory update that fails with reason %s leaves the right ways out",
  async (reason, title, buttons) => {
    const failure = {
      code: "unconfirmed",
      stage: "install",
      mandatory: true,
      reason,
      diagnosticId: "a1",
      downloadLinks: LINKS,
    };
    await say("onUpdateDownloaded", { ...OFFER, mandatory: true, releaseNotes: "" });
    await say("onUpdateError", { ...failure, message: "" });
    await screen.findByRole("dialog", { name: title });
    // `filter` keeps the names whose button is on the screen, in the order of this list, so the
    // table has to name Quit before Retry.
    expect(["Quit", "Retry"].filter(button)).toEqual(buttons);
    // Escape must not close the dialog, which is why the reference is looked for only afterwards.
    await user.keyboard("{Escape}");
    screen.getByText("Support reference: a1");

    vi.spyOn(console, "error").mockImplementation(() => {});
    page.bridge("openExternal").mockRejectedValue(new Error("No browser"));
    await click("Official download page");
    expect(page.toasts).toEqual(["Could not open the download link. The link was copied."]);
    await click("Quit");
    expect(page.bridge("quit")).toHaveBeenCalled();
  },
);

test("a mandatory update shows its notes and only one button; once found again, it comes back when ready", async () => {
  await snapshot({ phase: "downloaded", mandatory: true, releaseNotes: "**Faster** start", ...OFFER });
  // The code that draws Markdown is loaded only now.
  await screen.findByText("Faster", {}, { timeout: 15_000 });
  // All buttons on the page are counted, so this also shows that no banner button stands beside
  // the dialog.
  expect(screen.getAllByRole("button").map(({ textContent }) => textContent)).toEqual(["Update Now"]);
  page.bridge("install").mockResolvedValue({ status: "accepted" });
  await click("Update Now");
  await screen.findByText("Installing update 2.0.0…");
  expect(screen.queryAllByRole("button")).toEqual([]);

  await say("onUpdateError", { code: "network", mandatory: true, message: "" });
  // Found again doesn't mean downloaded yet, so the dialog has to go.
  page.bridge("check").mockResolvedValue({ status: "available", version: "2.0.0" });
  await click("Retry");
  expect(screen.queryByText("Update Required")).toBeNull();
});

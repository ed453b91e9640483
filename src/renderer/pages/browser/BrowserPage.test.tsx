/*
 * Tests the browser page and the app-wide notices together, driven by scripted bridge answers and
 * runtime events under fake timers. Most cases start from `showPage`, which signs in and renders a
 * list of stores, then send events in the order a launch would and read the dialog, the toasts and
 * the bridge calls. What they guard is mainly timing: when a launch may show a dialog, which
 * reports come too late, and which answers belong to another company.
 */
import type { RuntimeTarget } from "@korvane/protocol";
import { act, cleanup, fireEvent, render, screen, within } from "@testing-library/react";
import { expect, test, vi } from "vitest";
import type { BrowserModeEvent } from "#shared/browser-mode/BrowserModeEvent.ts";
import type { BrowserStoreEntry } from "#shared/browser-mode/BrowserStoreEntry.ts";
import type { PluginRun } from "#shared/browser-mode/PluginRun.ts";
import type { LaunchTriggerSource } from "#shared/browser-mode/runtimeStates.ts";
import { ACME, BETA, beSignedIn, pass, scriptPage } from "../../shell/scriptedPage.fixture.tsx";
import { BrowserNotices } from "./BrowserNotices.tsx";
import { BrowserPage } from "./BrowserPage.tsx";

const S1 = { kind: "store", storeId: "s1" } as const;
const DIRECT = { kind: "direct" } as const;
const launching = (target: RuntimeTarget, triggerSource: LaunchTriggerSource = "manual_click") =>
  ({ type: "runtime:launching", target, triggerSource }) as const;

/**
 * A launchable store with two active sessions and no limit. A `concurrencyLimit` of 2 therefore
 * makes it full, and other fields are overridden as a case needs them.
 */
function store(storeId: string, fields: Partial<BrowserStoreEntry> = {}): BrowserStoreEntry {
  const device = { ip: "203.0.113.1", location: "Dallas", boundIpExpiresAt: null };
  const account = { platform: "Amazon", site: " US ", maskedAccount: null };
  const use = { launchable: true, activeSessionCount: 2, concurrencyLimit: null };
  return { storeId, envId: "e1", storeName: `Store ${storeId}`, ...device, ...account, ...use, ...fields };
}

/**
 * The sign-in and the store list are set up before the render because the page asks for them as it
 * mounts. The fake timers have to be in place by then too, so that `pass` controls every delay.
 */
async function showPage(stores = [store("s1")], accessFields?: object) {
  const page = scriptPage();
  vi.useFakeTimers();
  beSignedIn(ACME, accessFields);
  page.bridge("getStoresList").mockResolvedValue({ stores });
  const content = (isActive: boolean) => (
    <>
      <BrowserPage isActive={isActive} />
      <BrowserNotices />
    </>
  );
  const { rerender } = render(content(true));
  await pass();
  // Renders the same tree again with another `isActive`, so the page keeps its state as it would
  // when the user moves to another page and back.
  const bringToFront = (isActive: boolean) => rerender(content(isActive));
  async function tell(...events: BrowserModeEvent[]) {
    for (const event of events) await page.emit("onEvent", event);
  }
  return { ...page, tell, bringToFront };
}

const button = (name: string | RegExp) => screen.getByRole<HTMLButtonElement>("button", { name });
/**
 * Looks for `data-open` because a dialog that is closing can still be in the document.
 */
const dialogText = () => document.querySelector("[role=dialog][data-open]")?.textContent;
const steps = () => screen.getAllByRole("listitem").map((step) => step.getAttribute("aria-label"));
async function press(name: string | RegExp) {
  fireEvent.click(button(name));
  await pass();
}

test("a store that can't be launched says why", async () => {
  const closed = { launchable: false };
  const expired = { ...closed, boundIpExpiresAt: "2020-01-01T00:00:00Z" };
  // The rows fix which reason wins when several apply. s1 has expired and has no IP, and says the
  // latter. s2 has expired and is full, and says it has expired. s3 is just full, with 2 of 2
  // sessions. s4 has no cause of its own and gets the general text.
  await showPage([
    store("s1", { ...expired, ip: null, platform: "" }),
    store("s2", { ...expired, concurrencyLimit: 2, platform: "Amazon Advertising" }),
    store("s3", { ...closed, concurrencyLimit: 2, platform: "Amazon Seller Central" }),
    store("s4", { ...closed, platform: "Lowes" }),
  ]);
  // The first row is the table's header.
  const [, ...rows] = screen.getAllByRole("row");
  const described = rows.map((row) => [
    within(row).queryByRole("img")?.getAttribute("aria-label"),
    within(row).getAllByRole("cell")[2]?.textContent,
    within(row).getByRole("button").getAttribute("aria-description"),
  ]);
  expect(described).toEqual([
    [undefined, "—", expect.stringContaining("No IP device")],
    ["Amazon Advertising", "DallasExpired203.0.113.1", expect.stringContaining("has expired")],
    ["Amazon SC", "Dallas203.0.113.1", expect.stringContaining("(2/2)")],
    ["Lowe's", "Dallas203.0.113.1", expect.stringContaining("currently unavailable")],
  ]);
});

test("rows follow launches that nobody clicked, and the dialog shows only for a slow one", async () => {
  const { tell, bridge } = await showPage();
  await tell(launching(S1));
  // One millisecond short of the 400 after which the dialog appears. The button pressed next is
  // still called "Launch", but with a launch under way it must not ask for a second one.
  await pass(399);
  await press("Launch");
  expect([dialogText(), bridge("openRuntime").mock.calls]).toEqual([undefined, []]);
  // Running before the 400 ms are over, so the dialog doesn't appear later either, and the button
  // now brings the browser to the front.
  await tell({ type: "runtime:running", target: S1 });
  await pass(1000);
  await press("Switch");
  expect([dialogText(), bridge("focusRuntime").mock.calls]).toEqual([undefined, [["s1"]]]);

  await tell(launching(DIRECT), { type: "kernel:downloading", percent: 40, message: "" });
  await pass(400);
  expect(dialogText()).toMatch(/Opening standard browser.*Step 2 of 3.*40% complete/);
  // The unpacking adds a fourth step to the three counted above. The download is listed as
  // completed although its last reported figure was 40%.
  await tell({ type: "kernel:extracting" }, { type: "runtime:progress", target: DIRECT, stage: "launching-browser" });
  await press("View launch details");
  expect(steps()).toEqual([
    "Checking browser kernel — completed",
    "Downloading browser kernel (40%) — completed",
    "Unpacking browser kernel — completed",
    "Launching browser — in progress",
  ]);
  await press("Cancel launch");
  // Closed without an error code, which is how a cancelled launch ends, so no failure is shown.
  await tell({ type: "runtime:closed", target: DIRECT });
  expect([dialogText(), bridge("closeRuntime").mock.calls]).toEqual([undefined, [[DIRECT]]]);
});

test("a launch by the agent doesn't cover another page, and its failure waits for this one", async () => {
  const { tell, bringToFront } = await showPage();
  bringToFront(false);
  await tell(launching(S1, "agent_auto_open"));
  await pass(1000);
  expect(dialogText()).toBeUndefined();
  // The failure arrives while the page is in the background. It must be kept, not dropped, and
  // appear once the page is active again.
  await tell({ type: "runtime:closed", target: S1, errorCode: "KERNEL_NOT_READY" });
  expect(dialogText()).toBeUndefined();
  bringToFront(true);
  expect(dialogText()).toContain("Couldn’t open Store s1");
});

test("a launch by the agent takes no letter of a text that is being written beside it, but one's own is shown", async () => {
  const { tell } = await showPage();
  // Rendered as a second tree, so these fields lie outside the browser page. Both kinds of text
  // entry are covered, and both already contain text.
  render(
    <>
      <p contentEditable tabIndex={-1} suppressContentEditableWarning>
        Ship also
      </p>
      <textarea defaultValue="No, cheaper" />
    </>,
  );
  const field = screen.getByText("Ship also");
  field.focus();
  await tell(launching(DIRECT), launching(S1, "agent_auto_open"));
  await pass(1000);
  expect([dialogText(), document.activeElement]).toEqual([undefined, field]);
  const answer = screen.getByDisplayValue("No, cheaper");
  answer.focus();
  // A key pressed in a field that still has text doesn't release the waiting dialog.
  fireEvent.keyUp(answer, { key: "r" });
  expect([dialogText(), document.activeElement]).toEqual([undefined, answer]);
  // This launch was the user's own, so its failure is shown although the textarea still has focus
  // and text.
  await tell({ type: "runtime:closed", target: DIRECT, errorCode: "KERNEL_NOT_READY" });
  expect(dialogText()).toContain("Couldn’t open standard browser");
  await press("Close");
  field.focus();
  // Once the field is empty there is nothing left to interrupt, and the next key-up lets the
  // agent's launch show its dialog.
  field.textContent = "";
  fireEvent.keyUp(field, { key: "Enter" });
  expect(dialogText()).toContain("Opening Store s1");
});

// The first two messages are recognised by a part of them and replaced with a plain sentence. The
// third matches neither and is shown in its own words.
test.each([
  ["listen EADDRINUSE", "Failed to start the local proxy."],
  ["kernelManager.ensureReady failed: ENOSPC: no room for the kernel", "The disk is full."],
  [" 代理启动失败 ", "代理启动失败"],
])("a launch that fails with %j says where, under its own name, and can be retried", async (message, shown) => {
  const { tell, bridge } = await showPage();
  // The standard browser is launching at the same time, so the dialog has to take its name and its
  // failed step from the event's target, not from whichever launch came first.
  await tell(
    launching(DIRECT),
    launching(S1),
    { type: "runtime:progress", target: S1, stage: "starting-secure-tunnel" },
    { type: "runtime:closed", target: S1, errorCode: "PROXY_START_FAILED", message },
  );
  expect(dialogText()).toMatch(new RegExp(`Couldn’t open Store s1.*${shown}.*Failed at: Establishing secure tunnel`));
  await press("Retry");
  expect([dialogText(), bridge("openRuntime").mock.calls]).toEqual([undefined, [[S1]]]);
});

test("only a launch that never started is told in a toast", async () => {
  const { tell, bridge, toasts } = await showPage();
  // Held back so that the close event can arrive before the call itself is rejected.
  const launch = Promise.withResolvers();
  bridge("openRuntime").mockReturnValueOnce(launch.promise).mockRejectedValueOnce(new Error("being cleared"));
  await press("Launch");
  await tell(launching(S1));
  await tell({ type: "runtime:closed", target: S1, errorCode: "KERNEL_NOT_READY" });
  // The dialog has already told this failure, so the late rejection must not add a toast.
  launch.reject(new Error("no kernel"));
  await pass();
  expect(toasts).toEqual([]);
  // This time the call is rejected without any launch event, so no dialog can report it and the
  // toast has to.
  await press("Retry");
  expect(toasts).toEqual(["The browser can’t be opened right now"]);
});

test("the question about cookies isn't covered by the launch dialog, and goes with its launch", async () => {
  const { tell, emit, bridge } = await showPage();
  await tell(launching(S1));
  // Comes before the launch dialog is due. The wait that follows would bring that dialog up if the
  // question didn't hold it back.
  await emit("onCookieFetchFailed", "s1");
  await pass(1000);
  // `hidden` also counts dialogs that are covered and so out of the accessibility tree. One result
  // means that nothing lies beneath the question.
  expect(screen.getAllByRole("dialog", { hidden: true })).toHaveLength(1);
  expect(dialogText()).toContain("Open Store s1 without its saved sign-in?");
  await press("Open without cookies");
  expect(bridge("cookieDecision").mock.calls).toEqual([["s1", "continue"]]);
  await tell({ type: "runtime:closed", target: S1 });
  expect(dialogText()).toBeUndefined();
});

test("why the service closed a store is told on every page, and once", async () => {
  const closed = { type: "runtime:closed", target: S1, closeReason: "PERMISSION_REVOKED" } as const;
  const { tell, toasts, bridge } = await showPage();
  await tell(closed);
  // Once on mounting and once more because the close may have changed what the user can open.
  expect(bridge("getStoresList")).toHaveBeenCalledTimes(2);
  cleanup();
  // Without the page, the notices alone must still tell the reason. Two events give two toasts, so
  // the page adds none of its own while it is shown.
  render(<BrowserNotices />);
  await tell(closed);
  const reason = expect.stringContaining("Access to this environment was revoked");
  expect(toasts).toEqual([reason, reason]);
});

test("a plugin banner isn't brought back by a late event", async () => {
  const { tell } = await showPage();
  // Runs are told apart by `launchId` and put in order by `startedAt`; the tests below vary these,
  // the company and whether the run has completed.
  const tellRun = (launchId: string, startedAt: number, fields?: Partial<PluginRun>) => {
    const results: PluginRun["results"] = [{ inputIndex: 0, displayName: `Plugin ${launchId}`, status: "failed" }];
    const run = { target: S1, companyId: "c1", launchId, startedAt, completed: true, results, ...fields };
    return tell({ type: "runtime:plugins", target: S1, run });
  };
  const banner = () => screen.queryByRole("alert")?.textContent;
  await tellRun("b", 2);
  // The same run reported as unfinished after it had completed must not take the banner away. The
  // next one is newer, at 9, but belongs to another company and is ignored.
  await tellRun("b", 2, { completed: false });
  await tellRun("x", 9, { companyId: "c2" });
  expect(banner()).toMatch(/Plugin issues in Store s1.*Plugin b\./);
  await press("Close");
  // After the banner is closed, neither the same run nor an older one, 1 against 2, may bring it
  // back. A newer one, at 3, does.
  await tellRun("b", 2);
  await tellRun("a", 1);
  expect(banner()).toBeUndefined();
  await tellRun("c", 3);
  expect(banner()).toContain("Plugin c");
  // A new launch of the store clears the banner of the launch before, and a repeated report of
  // that earlier run stays without effect.
  await tell(launching(S1));
  await tellRun("c", 3);
  expect(banner()).toBeUndefined();
});

test("answers for the last company aren't shown after a switch", async () => {
  const { bridge } = await showPage();
  const [list, snapshot] = [Promise.withResolvers(), Promise.withResolvers()];
  // The held answers go to the first requests after the switch to the second company. They are
  // resolved when the first company is back, so neither the foreign store nor the "running" status
  // may show.
  bridge("getStoresList").mockReturnValueOnce(list.promise);
  bridge("getSnapshot").mockReturnValueOnce(snapshot.promise);
  act(() => beSignedIn(BETA));
  expect(screen.queryByText("Store s1")).toBeNull();
  act(() => beSignedIn(ACME));
  list.resolve({ stores: [store("other")] });
  snapshot.resolve({ runtimes: [{ target: S1, status: "running" }], pluginRuns: [] });
  await pass();
  expect([screen.queryByText("Store other"), button("Launch").disabled]).toEqual([null, false]);
});

test("a list that fails keeps its rows, and isn't taken for an empty one", async () => {
  const { bridge, toasts } = await showPage();
  bridge("getStoresList").mockRejectedValue(new Error("Down"));
  await press("Refresh");
  // Two rows are the header and the one store that was loaded before the failure.
  expect([toasts, screen.getAllByRole("row").length]).toEqual([["Failed to load account environments: Down"], 2]);
  // The other company has no earlier rows to keep, and its list fails as well. That must not look
  // like an empty list. The admin role is needed for the console button pressed further down.
  act(() => beSignedIn(BETA, { roles: ["admin"] }));
  await pass();
  expect(screen.queryByText("No browser environments")).toBeNull();
  bridge("getStoresList").mockResolvedValue({ stores: [] });
  await press("Retry");
  await press("Korvane Admin");
  expect(bridge("openExternal").mock.calls).toEqual([[expect.stringMatching(/\/app\/browser\/accounts$/)]]);
});

test("a clear names its store, and leaves its dialog open for another try when it fails", async () => {
  const { bridge, toasts } = await showPage();
  // The first attempt fails and the second succeeds. Pressing the same button twice works only if
  // the dialog has stayed open in between.
  bridge("clearAllProfile").mockRejectedValueOnce(new Error("No")).mockResolvedValueOnce(undefined);
  await press("Clear cache");
  expect(dialogText()).toContain("Store s1");
  await press(/^Clear all cache/);
  await press(/^Clear all cache/);
  expect([dialogText(), bridge("clearAllProfile").mock.lastCall]).toEqual([undefined, ["s1", "e1"]]);
  await pass(1000);

  // The standard browser is cleared through a call of its own. A busy resource gets its own
  // message about the browser not having exited, in place of the general one, and the dialog stays
  // open here too.
  bridge("clearProfile").mockRejectedValue(new Error("EBUSY: resource busy"));
  await press("Clear standard browser cache");
  await press("Confirm clear");
  expect(dialogText()).toContain("Clear the standard browser cache?");
  expect(toasts).toEqual([
    "Failed to clear the cache. Please try again later.",
    "Local cache cleared",
    expect.stringContaining("has not exited completely"),
  ]);
});

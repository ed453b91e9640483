/*
 * Checks the overlays from the outside, through rendered roles, focus and calls to their handlers:
 * what may close a dialog or drawer, which clicks and keys count, where the focus goes and when
 * delayed closing happens. Dialogs with a fixed open prop stay on screen after a request to close,
 * so one render can take several attempts. Tests about exact delays run on fake timers and fire
 * events directly; the others use user-event and real time.
 */
import { act, fireEvent, render, screen, waitFor } from "@testing-library/react";
import userEvent from "@testing-library/user-event";
import { afterEach, expect, test, vi } from "vitest";
import { Dialog } from "./Dialog.tsx";
import { Drawer } from "./Drawer.tsx";
import { Dropdown } from "./Dropdown.tsx";
import { splitPlacement } from "./placement.ts";
import { Tooltip } from "./Tooltip.tsx";

// Fake timers would otherwise outlast their test, and user-event, which waits on timers between
// its steps, would hang in the next one.
afterEach(() => vi.useRealTimers());

/**
 * Works only after vi.useFakeTimers(). The act around it lets React apply the updates that the
 * timers cause before the next assertion.
 */
const pass = (ms: number) => act(() => vi.advanceTimersByTimeAsync(ms));
/** Only the first click of a row may close anything: a further one was meant for what has opened the dialog. */
const pressBackdrop = () => userEvent.dblClick(document.querySelector("[data-slot$=backdrop]") ?? document.body);

// The first row of each component pins its defaults, and the second flips them. They differ in the
// backdrop: a press on it closes a Drawer by default, but not a Dialog.
test.each([
  { Modal: Dialog, props: {}, byEscape: true, byBackdrop: false },
  { Modal: Dialog, props: { closeOnEscape: false, closeOnOverlayClick: true }, byEscape: false, byBackdrop: true },
  { Modal: Drawer, props: {}, byEscape: true, byBackdrop: true },
  { Modal: Drawer, props: { closeOnEscape: false, closeOnOverlayClick: false }, byEscape: false, byBackdrop: false },
])("$Modal.name with $props asks to close only as allowed", async ({ Modal, props, byEscape, byBackdrop }) => {
  const onOpenChange = vi.fn();
  render(<Modal open closeable title="Rule" onOpenChange={onOpenChange} {...props} />);
  // Clears earlier calls first, so each result belongs to one action. [[false]] stands for exactly
  // one call with the single argument false, [] for no call.
  async function requestsOf(action: () => Promise<unknown>) {
    onOpenChange.mockClear();
    await action();
    return onOpenChange.mock.calls;
  }
  expect(await requestsOf(() => userEvent.keyboard("{Escape}"))).toEqual(byEscape ? [[false]] : []);
  expect(await requestsOf(pressBackdrop)).toEqual(byBackdrop ? [[false]] : []);
  expect(await requestsOf(() => userEvent.click(screen.getByRole("button", { name: "Close" })))).toEqual([[false]]);
});

test("a dialog has a button per handler, and leaves closing to its owner", async () => {
  const onConfirm = vi.fn();
  render(
    <Dialog open title="Delete task" onConfirm={onConfirm}>
      For good.
    </Dialog>,
  );
  // getByRole throws when it finds several buttons, so this also proves that no cancel or close
  // button is there without its handler or prop.
  await userEvent.click(screen.getByRole("button"));
  // One call with no arguments: the click event is not handed to the owner.
  expect(onConfirm.mock.calls).toEqual([[]]);
  expect(screen.getByRole("dialog", { name: "Delete task", description: "For good." })).toHaveTextContent(/Confirm$/);
});

test("the second click of a double one presses nothing in the dialog that the first has opened", async () => {
  const onConfirm = vi.fn();
  render(<Dialog open title="Delete task" onConfirm={onConfirm} />);
  const confirm = screen.getByRole("button");
  // A detail of 2 marks the second click of a pair. The dialog has not seen the first, so the
  // click is dropped.
  fireEvent.click(confirm, { detail: 2 });
  expect(onConfirm).not.toHaveBeenCalled();
  // Here both clicks land in the dialog and both count, which makes 0 + 2 calls.
  await userEvent.dblClick(confirm);
  expect(onConfirm).toHaveBeenCalledTimes(2);
});

// With a title the icon sits in the heading, without one directly in the popup. The list of
// parents has one entry, so a second icon would fail the test as well.
test.each([
  ["Careful", "H2"],
  [undefined, "DIV"],
])("a status dialog titled %s shows its icon once", (title, parent) => {
  render(<Dialog open variant="warning" title={title} />);
  expect([...document.querySelectorAll("[data-slot=status-icon]")].map((icon) => icon.parentElement?.tagName)).toEqual([
    parent,
  ]);
});

test("an imperative dialog answers once, then fades, unmounts and reports its end", async () => {
  vi.useFakeTimers();
  const events: string[] = [];
  // React calls the function that a ref callback returns when the element is removed, which
  // records the unmount.
  const noteUnmount = () => () => void events.push("unmounted");
  await act(async () =>
    Dialog.error({
      title: "Failed",
      children: <p ref={noteUnmount} />,
      onConfirm: () => events.push("confirm"),
      onClose: () => events.push("close"),
    }),
  );
  const confirm = screen.getByRole("button", { name: "Confirm" });
  fireEvent.click(confirm);
  // The dialog is still fading out and its button still there, yet this click must not add a
  // second "confirm".
  fireEvent.click(confirm);
  await pass(199);
  expect(events).not.toContain("close");
  // 199 + 1 = 200 ms, as long as the fade. Sorting the events leaves open whether the unmount or
  // the report comes first.
  await pass(1);
  expect(events.toSorted()).toEqual(["close", "confirm", "unmounted"]);
  expect(document.body).toBeEmptyDOMElement();
});

test("a hover dropdown stays open for 80 ms after the pointer has left", async () => {
  vi.useFakeTimers();
  const onOpenChange = vi.fn();
  render(
    <Dropdown trigger="hover" content="Stores" onOpenChange={onOpenChange}>
      <button type="button">More</button>
    </Dropdown>,
  );
  fireEvent.mouseEnter(screen.getByText("More"));
  fireEvent.mouseLeave(screen.getByText("More"));
  await pass(50);
  // Reaching the content after 50 of the 80 ms calls off the pending close, so the 500 ms that
  // follow change nothing. Leaving the content starts a full new 80 ms: 79 pass without a close,
  // and one more brings it.
  fireEvent.mouseEnter(screen.getByText("Stores"));
  await pass(500);
  fireEvent.mouseLeave(screen.getByText("Stores"));
  await pass(79);
  expect(onOpenChange).not.toHaveBeenCalledWith(false);
  await pass(1);
  expect(onOpenChange).toHaveBeenLastCalledWith(false);
});

// Disabling the dropdown takes away the menu, but the tooltip on the same button must still show.
test.each([
  [false, 1],
  [true, 0],
])("a button with a tooltip is a dropdown's trigger (disabled: %s)", async (disabled, menus) => {
  render(
    <Dropdown disabled={disabled} content={<Dropdown.Item>Pin</Dropdown.Item>}>
      <Tooltip content="More actions">
        <button type="button">More</button>
      </Tooltip>
    </Dropdown>,
  );
  await userEvent.hover(screen.getByText("More"));
  expect(await screen.findByRole("tooltip")).toHaveTextContent("More actions");
  await userEvent.click(screen.getByText("More"));
  await waitFor(() => expect(screen.queryAllByRole("menu")).toHaveLength(menus));
});

test("a field inside a dropdown takes letters and editing keys", async () => {
  const content = (
    <>
      <input />
      <Dropdown.Item>Pin</Dropdown.Item>
    </>
  );
  render(
    <Dropdown open content={content}>
      <button type="button">More</button>
    </Dropdown>,
  );
  await waitFor(() => expect(screen.getByText("More")).toHaveAttribute("aria-expanded", "true"));
  // In a menu, letters normally search the items and Home goes to the first one. Here "in it" is
  // typed, Home moves the caret to the start and "p" makes it "pin it".
  await userEvent.type(screen.getByRole("textbox"), "in it{Home}p");
  expect(screen.getByRole("textbox")).toHaveValue("pin it");
});

// Base UI does not hide covered live regions from screen readers as it does other content, so the
// field is tried in both surroundings.
test.each([undefined, "polite"] as const)("no key reaches a field under a dialog (live region: %s)", async (live) => {
  const onKeyDown = vi.fn();
  const page = (open: boolean) => (
    <div aria-live={live}>
      <input onKeyDown={onKeyDown} />
      <Dialog open={open} title="Session expired" />
    </div>
  );
  const { rerender } = render(page(false));
  const field = screen.getByRole("textbox");
  await userEvent.type(field, "a");
  rerender(page(true));
  await screen.findByRole("dialog");
  await userEvent.keyboard("b{Enter}");
  // The one call is the "a" from before the dialog opened; "b" and Enter add none.
  expect(onKeyDown).toHaveBeenCalledOnce();
  expect(field).not.toHaveFocus();
});

// One row for each outcome: an editable first control gets the focus, a destructive question
// offers Cancel, and a plain button such as Copy is passed over for the popup, whose accessible
// name is its title.
test.each([
  ["a form's first field", { children: <input aria-label="Name" />, onCancel: () => {} }, "Name"],
  ["the way back from a loss", { confirmButtonVariant: "destructive", onCancel: () => {} }, "Cancel"],
  ["the dialog itself", { children: <button type="button">Copy</button>, onCancel: () => {} }, "Move store"],
] as const)("an opened dialog gives the focus to %s, and hands it back", async (_what, props, name) => {
  const page = (open: boolean) => (
    <>
      <button type="button">Open</button>
      <Dialog closeable open={open} title="Move store" onConfirm={() => {}} {...props} />
    </>
  );
  const { rerender } = render(page(false));
  const opener = screen.getByRole("button", { name: "Open" });
  opener.focus();
  await act(async () => rerender(page(true)));
  // Checked without waiting, since a key may follow the opening at once.
  expect(document.activeElement).toHaveAccessibleName(name);
  await act(async () => rerender(page(false)));
  expect(opener).toHaveFocus();
});

// All three ways end with the menu gone and the field focused. Only typed text changes the value:
// "Half" + " now", where the leading space must not press the item.
test.each([
  ["typed into it", " now", "Half now"],
  ["chosen by keys", "{ArrowDown}{Enter}", "Half"],
  ["closed", "{Escape}", "Half"],
])("a menu that is opened while somebody writes, and %s, hands the keys back to the text", async (_how, keys, text) => {
  render(
    <>
      <textarea />
      <Dropdown content={<Dropdown.Item>Pin</Dropdown.Item>}>
        <button type="button">More</button>
      </Dropdown>
    </>,
  );
  const field = screen.getByRole("textbox");
  await userEvent.type(field, "Half");
  await userEvent.click(screen.getByText("More"));
  const menu = await screen.findByRole("menu");
  // Without this wait the keys could be sent before the menu has the focus, and the test would not
  // show that it gives them back.
  await waitFor(() => expect(menu).toContainElement(document.activeElement as HTMLElement));
  await userEvent.keyboard(keys);
  await waitFor(() => expect(menu).not.toBeInTheDocument());
  expect(field).toHaveFocus();
  expect(field).toHaveValue(text);
});

test("placements are read in both spellings", () => {
  // Right and end both mean the end of the side. A bare side gets no alignment; toEqual would also
  // accept an align that is undefined.
  expect((["bottomRight", "topStart", "left-end", "top"] as const).map(splitPlacement)).toEqual([
    { side: "bottom", align: "end" },
    { side: "top", align: "start" },
    { side: "left", align: "end" },
    { side: "top" },
  ]);
});

/*
 * Runs the whole feedback panel on a scripted page, with the bridge, fetch and object URLs
 * replaced. `showPanel` signs in, renders and opens it; `fillIn` makes the draft valid unless
 * given a poor description. The tests then cover screenshots, cancelling, validation, a refused
 * request and an answer that comes too late.
 */
import { act, fireEvent, render, screen } from "@testing-library/react";
import { userEvent } from "@testing-library/user-event";
import { expect, test, vi } from "vitest";
import { ACME, BETA, beSignedIn, scriptPage } from "../../shell/scriptedPage.fixture.tsx";
import { pageReporter } from "../../telemetry/pageReporter.ts";
import { FeedbackPanel } from "./FeedbackPanel.tsx";
import { openFeedback } from "./useFeedbackStore.ts";

const picture = (name: string, bytes = 1, type = "image/png") => new File([new Uint8Array(bytes)], name, { type });
const panel = () => screen.queryByRole("dialog");
const nameField = () => screen.getByRole("textbox", { name: "Name" });
const submitButton = () => screen.getByRole("button", { name: "Submit Feedback" });
const shownPictures = () => screen.queryAllByText(/\.png$/).map(({ textContent }) => textContent);
/**
 * `fireEvent` returns false when a handler prevented the default, so false means that the panel
 * took the paste and true that it left it to the page.
 */
const paste = (files: File[], text = "") =>
  fireEvent.paste(document.body, { clipboardData: { files, items: [], getData: () => text } });

function showPanel() {
  const page = scriptPage();
  page.bridge("getAppIdentity").mockResolvedValue({ appVersion: "1.2.3", arch: "x64" });
  // Holds the object URLs created and not yet revoked; it must be empty once the panel is closed.
  const addresses = new Set<string>();
  vi.spyOn(URL, "createObjectURL").mockImplementation((file) => {
    addresses.add(`blob:${Object(file).name}`);
    return `blob:${Object(file).name}`;
  });
  vi.spyOn(URL, "revokeObjectURL").mockImplementation((address) => void addresses.delete(address));
  beSignedIn(ACME);
  render(<FeedbackPanel />);
  act(openFeedback);
  return { ...page, addresses };
}

function fillIn(description = "Ten letters at least"): void {
  fireEvent.change(nameField(), { target: { value: "It stops" } });
  fireEvent.click(screen.getByRole("button", { name: "Neutral" }));
  fireEvent.change(screen.getByRole("textbox", { name: "Description" }), { target: { value: description } });
}

test("screenshots are taken up to three, refused together, can be picked again, and are let go of", async () => {
  const { toasts, addresses } = showPanel();
  const chooser = document.querySelector("input[type=file]") as HTMLInputElement;
  fireEvent.change(chooser, { target: { files: [picture("a.png"), picture("notes.txt", 1, "text/plain")] } });
  // The second file is one byte over 10 MB. As in the batch before, the good picture beside it is
  // refused as well.
  paste([picture("a.png"), picture("huge.png", 10 * 1024 * 1024 + 1)]);
  expect(toasts).toEqual(["Only JPG, PNG, and GIF images are supported", "Each screenshot must be 10 MB or smaller"]);
  expect([paste([picture("notes.txt", 1, "text/plain")]), shownPictures()]).toEqual([true, []]);
  // The cells of a spreadsheet go into the focused field.
  expect([paste([picture("image.png")], "Mug\t5"), shownPictures()]).toEqual([true, []]);

  // Browsers report no change when the chosen file is the one the input already holds, so picking
  // it again depends on the chooser being emptied after each choice.
  const same = picture("a.png");
  await userEvent.upload(chooser, same);
  await userEvent.click(screen.getByRole("button", { name: "Remove screenshot" }));
  await userEvent.upload(chooser, same);
  // One is there and three are pasted: the first two fit and "d.png" is cut off.
  expect(paste([picture("b.png"), picture("c.png"), picture("d.png")])).toBe(false);
  expect(shownPictures()).toEqual(["a.png", "b.png", "c.png"]);
  expect(screen.queryByRole("button", { name: "Add another screenshot" })).toBeNull();

  await userEvent.click(screen.getByRole("button", { name: "Close feedback popup" }));
  expect([...addresses]).toEqual([]);
});

test("only an Escape that nobody else took cancels, from no other text, and the words go with their writer", () => {
  showPanel();
  fillIn();
  // An Escape during composition belongs to the input method, so it must not cancel the form.
  fireEvent.keyDown(document.body, { key: "Escape", isComposing: true });
  // This one-time listener plays another part of the page that has already handled the key.
  document.addEventListener("keydown", (event) => event.preventDefault(), { once: true });
  fireEvent.keyDown(document.body, { key: "Escape" });
  act(() => beSignedIn(BETA));
  // Escape typed in a text field outside the panel is not meant for it either.
  const message = document.body.appendChild(document.createElement("textarea"));
  message.focus();
  fireEvent.keyDown(message, { key: "Escape" });
  message.remove();
  expect(nameField()).toHaveValue("It stops");

  fireEvent.keyDown(document.body, { key: "Escape" });
  act(openFeedback);
  expect(nameField()).toHaveValue("");
  // Signing in as BETA above kept the words; another `accountId` closes the panel.
  act(() => beSignedIn({ ...ACME, accountId: "a2" }));
  expect(panel()).toBeNull();
});

test("the form says what it lacks, and a refusal is reported in the gateway's words", async () => {
  const { fetch, toasts } = showPanel();
  // Trimmed, the text has 9 characters, one too few, although the raw 13 would pass.
  fillIn("  too short  ");
  // The button is disabled from the start, but no alert appears before a field was touched or
  // submitting was tried.
  expect([screen.queryByRole("alert"), submitButton().matches(":disabled")]).toEqual([null, true]);
  fireEvent.keyDown(nameField(), { key: "Enter" });
  expect(screen.getByRole("alert")).toHaveTextContent("at least 10 characters");

  fillIn();
  fetch.mockResolvedValue(Response.json({ detail: "The table is full" }, { status: 500 }));
  fireEvent.click(submitButton());
  // The user reads a general message, while the gateway's `detail` and the status go to the
  // reporter.
  await expect.poll(() => toasts).toEqual(["Submit failed"]);
  expect(vi.mocked(pageReporter.report).mock.calls).toMatchObject([
    [{ message: "The table is full" }, { component: "feedback", stage: "request", code: "HTTP_500" }],
  ]);
});

test("the late answer to a cancelled form leaves the next one open", async () => {
  const { fetch, toasts } = showPanel();
  // Keeps the request open until the first form is cancelled and a second one stands in its place.
  const answer = Promise.withResolvers<Response>();
  fetch.mockReturnValue(answer.promise);
  fillIn();
  fireEvent.click(submitButton());
  fireEvent.keyDown(document.body, { key: "Escape" });
  act(openFeedback);
  await act(async () => answer.resolve(new Response(null, { status: 204 })));
  // The first message did arrive, so its thanks still appear, though its form is gone.
  await expect.poll(() => toasts).toEqual(["Feedback submitted. Thanks for your input."]);
  expect(panel()).not.toBeNull();
});

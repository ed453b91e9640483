/*
 * Checks when the plan tab shows an editor, when it is read-only, and what it writes to disk. Each
 * test renders the tab with a stubbed desktop API and chat transport, and then plays the outside
 * world: it answers the snapshot, announces reviews, types, blurs, reopens or closes. The recorded
 * reads, writes and subscriptions are compared with what the tab should have done.
 */
import type { ChatEventMessage, ChatSnapshotResult, PlanReview } from "@korvane/protocol";
import { makePlanReview } from "@korvane/protocol/testing";
import { act, fireEvent, render, screen } from "@testing-library/react";
import type { Editor } from "@tiptap/core";
import { expect, test, vi } from "vitest";
import { ChatProvider } from "../../chat/runtime/ChatProvider.tsx";
import type { ChatTransport } from "../../chat/runtime/transport/ChatTransport.ts";
import { freezeOpenDrafts, saveOpenDrafts } from "../../shell/drafts/openDrafts.ts";
import { PlanTabHost } from "./PlanTabHost.tsx";

/**
 * The escaped "#" and the "*" marker are there to show whether a text is written as it was read.
 */
const ON_DISK = "Step \\# one\n\n* [x] done\n";
const review = makePlanReview();
const approved = makePlanReview({ state: "approved" });

/**
 * A random session id keeps tests from sharing what belongs to a session. With `isReadable` false
 * just the first read fails, and later ones return the text on disk.
 */
function openTab({ editable = true, isReadable = true, proposed = "" } = {}) {
  for (const level of ["info", "error"] as const) vi.spyOn(console, level).mockImplementation(() => {});
  const sessionId = crypto.randomUUID();
  const read = vi.fn(async () => ({ markdown: ON_DISK }));
  if (!isReadable) read.mockRejectedValueOnce(new Error("EIO"));
  const write = vi.fn(async (_sessionId: string, _markdown: string) => {});
  vi.stubGlobal("desktopAPI", { plan: { read, write } });

  // Stays pending until a test answers it, so a test can let an event arrive before the snapshot.
  const snapshot = Promise.withResolvers<ChatSnapshotResult>();
  let listener = (_envelope: ChatEventMessage) => {};
  const transport = {
    getSnapshot: vi.fn(() => snapshot.promise),
    sendSubscribe: vi.fn(),
    sendUnsubscribe: vi.fn(),
    // Keeps the last listener given. As the returned function does nothing, `announce` reaches
    // that listener even after the tab has let go of it.
    onChatEvent(given: typeof listener) {
      listener = given;
      return () => {};
    },
  };
  const plan = { sessionId, sourceMessageId: review.sourceMessageId, title: "Sale", markdown: proposed, editable };
  const page = (revision: number) => (
    <ChatProvider transport={transport as unknown as ChatTransport} revealLocalFile={() => {}}>
      <PlanTabHost {...plan} readSessionPlanDocument documentReadRevision={revision} />
    </ChatProvider>
  );
  const { rerender, unmount } = render(page(1));
  return {
    sessionId,
    transport,
    read,
    write,
    written: () => write.mock.calls.map(([, markdown]) => markdown),
    // Raises the revision from 1 to 2, which stands for a new opening. A second call would render
    // 2 again, so a test can use this once.
    reopen: () => act(async () => rerender(page(2))),
    close: () => act(async () => unmount()),
    answerSnapshot: (planReview: PlanReview) =>
      act(async () => snapshot.resolve({ detail: { planReview }, streamEpoch: "e", atSeq: 7 } as ChatSnapshotResult)),
    announce(planReview: PlanReview) {
      const event = { type: "CUSTOM", name: "plan-review-updated", value: { planReview } };
      act(() => listener({ sessionId, event } as ChatEventMessage));
    },
  };
}

/**
 * Tiptap puts its editor on the element, which lets the tests dispatch transactions to it
 * directly.
 */
const field = () => screen.findByRole<HTMLElement & { editor: Editor }>("textbox", { name: "Plan markdown" });

async function typeAtStart(text: string) {
  const { editor } = await field();
  // Position 1 is the start of the first block's text, as 0 lies before the block itself.
  editor.view.dispatch(editor.state.tr.insertText(text, 1));
}

async function blur() {
  const element = await field();
  await act(async () => void fireEvent.blur(element));
}

// Markdown would join the two lines into one, so a line break element between them has to be
// looked for.
test("a decided plan keeps the lines that its editor showed", async () => {
  const tab = openTab({ editable: false });
  tab.read.mockResolvedValue({ markdown: "Mon: prices\nTue: photos" });
  await tab.reopen();
  expect((await screen.findByText(/Mon: prices/)).querySelector("br")).not.toBeNull();
});

// Exactly two writes are expected: one for the blur without a change, and one for the closing. A
// pause still running must not add a third.
test("a look writes the plan as it was read, and closing writes the last words once", async () => {
  const tab = openTab();
  await blur();
  await typeAtStart("New ");
  await tab.close();
  expect(tab.written()).toEqual([ON_DISK, "New Step \\# one\n\n* [x] done\n"]);
});

test("before a quit nothing more can be typed than is saved", async () => {
  const tab = openTab();
  await typeAtStart("New ");
  // Freezing comes before saving, so nothing can be typed between the save and the quit.
  const thaw = freezeOpenDrafts();
  expect(await field()).toHaveAttribute("contenteditable", "false");
  await act(saveOpenDrafts);
  expect(tab.written()).toEqual(["New Step \\# one\n\n* [x] done\n"]);
  thaw();
  expect(await field()).toHaveAttribute("contenteditable", "true");
});

// The snapshot still holds the undecided review, but arrives after the event that approved it. The
// typed words are dropped on closing, and no subscription is made.
test("an event outweighs a late snapshot, and a plan that has been decided is never written", async () => {
  const tab = openTab();
  await typeAtStart("New ");
  tab.announce(approved);
  await tab.answerSnapshot(review);
  expect(screen.getByText("Read-only")).toBeVisible();
  await tab.close();
  expect([tab.written(), tab.transport.sendSubscribe.mock.calls]).toEqual([[], []]);
});

test("the subscription lasts as long as the plan may be edited", async () => {
  const tab = openTab();
  await tab.answerSnapshot(review);
  expect(tab.transport.getSnapshot.mock.calls).toEqual([[tab.sessionId, { turnLimit: 1 }]]);
  // The subscription continues where the snapshot ended: sequence 7 of epoch "e", as given in
  // `answerSnapshot`.
  expect(tab.transport.sendSubscribe.mock.calls).toEqual([[tab.sessionId, { streamEpoch: "e", afterSeq: 7 }]]);
  tab.announce(approved);
  expect(tab.transport.sendUnsubscribe).toHaveBeenCalledOnce();
});

test("once a question about the plan is answered, it may be edited again", async () => {
  const tab = openTab();
  await tab.answerSnapshot(review);
  tab.announce(makePlanReview({ state: "revising" }));
  // A plan under revision isn't decided yet, so the tab must go on listening for the review that
  // makes it editable again.
  expect(tab.transport.sendUnsubscribe).not.toHaveBeenCalled();
  tab.announce(review);
  expect(await field()).toBeVisible();
});

// The review belongs to this plan as long as its source message is the tab's own. With another one
// the text stays readable, but the text box is gone.
test("another message's review makes it read-only, which it says, and its own editable again", async () => {
  const tab = openTab();
  await field();
  tab.announce({ ...review, sourceMessageId: "other" });
  expect(screen.queryByRole("textbox")).toBeNull();
  expect(screen.getByRole("status")).toHaveTextContent("Replaced");
  expect(screen.getByRole("article")).toHaveTextContent("Step # one");
  tab.announce(review);
  expect(await field()).toHaveTextContent("Step # one");
});

// The disk holds one document per session, by now the newer plan's. The earlier tab must therefore
// neither show that text, even after a new read, nor write its own over it.
test.each([true, false])(
  "the tab of an earlier plan keeps its own text after a restart: editable %s",
  async (editable) => {
    const tab = openTab({ editable, proposed: "Earlier step" });
    await tab.answerSnapshot({ ...review, sourceMessageId: "newer" });
    expect(screen.getByRole("article")).toHaveTextContent("Earlier step");
    expect(screen.getByRole("status")).toHaveTextContent("Replaced");
    await tab.reopen();
    expect(screen.getByRole("article")).toHaveTextContent("Earlier step");
    await tab.close();
    expect(tab.written()).toEqual([]);
  },
);

// With no proposed text to fall back on, the tab shows a message instead of the text on disk.
test("the tab of an earlier plan whose text is gone says that it has been replaced", async () => {
  const tab = openTab({ editable: false });
  await tab.answerSnapshot({ ...review, sourceMessageId: "newer" });
  expect(screen.getByText("This plan has been replaced by a newer one.")).toBeVisible();
});

// The snapshot's review would allow editing, but the tab stays as it was opened.
test("a tab that was opened read-only doesn't follow the session", async () => {
  const tab = openTab({ editable: false });
  await tab.answerSnapshot(review);
  await screen.findByText("Step # one");
  expect([screen.queryByRole("textbox"), tab.transport.sendSubscribe.mock.calls]).toEqual([null, []]);
});

// An editor without a loaded text could write an empty plan over the real one. After Retry nothing
// is typed, so the next opening may replace the text, and closing writes nothing.
test("a first read that fails offers Retry and no editor, and a new opening reads again", async () => {
  const tab = openTab({ isReadable: false });
  expect(await screen.findByRole("alert")).toHaveTextContent("Could not load the plan.");
  expect(screen.queryByRole("textbox")).toBeNull();
  fireEvent.click(screen.getByRole("button", { name: "Retry" }));
  await field();
  tab.read.mockResolvedValue({ markdown: "Revised" });
  await tab.reopen();
  expect(await field()).toHaveTextContent("Revised");
  await tab.close();
  expect(tab.written()).toEqual([]);
});

// The disk still has the old text after the failed write, so a new reading must not replace what
// the editor holds.
test("a text that couldn't be saved stays through a new opening, with its alert", async () => {
  const tab = openTab();
  tab.write.mockRejectedValueOnce(new Error("ENOSPC"));
  await typeAtStart("New ");
  await blur();
  await tab.reopen();
  expect(await field()).toHaveTextContent("New Step");
  expect(screen.getByRole("alert")).toHaveTextContent("Could not save the plan.");
});

test("what is typed while a new opening reads is not replaced by the answer", async () => {
  const tab = openTab();
  await field();
  // The read starts before the typing and ends after the blur has saved, so its answer is already
  // out of date when it arrives.
  const slow = Promise.withResolvers<{ markdown: string }>();
  tab.read.mockReturnValueOnce(slow.promise);
  await tab.reopen();
  await typeAtStart("New ");
  await blur();
  await act(async () => slow.resolve({ markdown: ON_DISK }));
  expect(await field()).toHaveTextContent("New Step");
});

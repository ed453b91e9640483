/*
 * Drives the cards as a user does, by pointer, keyboard and paste, and checks what reaches
 * `onSubmit` or `onAction`. The questions and approvals are rendered through `WaitingCardPanel`,
 * so its keys take part in what is kept and what starts afresh; the plan card is rendered alone.
 * Leaving and showing a card again stands for a look at another session, with the draft carried
 * over by `localStorage`. Many checks concern the focus: where the next key goes when one card
 * takes the place of another.
 */
import type { WaitingCard } from "@korvane/protocol";
import { makeApprovalCard, makeQuestionCard } from "@korvane/protocol/testing";
import { fireEvent, render, screen } from "@testing-library/react";
import { userEvent } from "@testing-library/user-event";
import { afterEach, describe, expect, test, vi } from "vitest";
import { PlanDecisionCard } from "./PlanDecisionCard.tsx";
import { WaitingCardPanel } from "./WaitingCardPanel.tsx";

/**
 * A string has to match the whole accessible name. The confirm button also names its shortcut, so
 * it is looked up by a pattern.
 */
const button = (name: string | RegExp) => screen.getByRole("button", { name });
const click = (name: string | RegExp) => userEvent.click(button(name));
const heading = () => screen.getByRole("heading").textContent;
/**
 * The answer to a question that was passed over. The expectations spread it first and then
 * override what was given.
 */
const SKIPPED = { selectedOptionIds: null, freeText: null, actionId: null };

// The tests share session, waiting and mostly version, thus the draft key `s1:w1:1`. Without this,
// one test would find the answers of another.
afterEach(() => localStorage.clear());

function showWaiting(cards: WaitingCard[]) {
  const onSubmit = vi.fn();
  // Only the version varies between renders, so a reset after `showVersion` comes from the key and
  // not from other cards.
  const panel = (version: number) => (
    <WaitingCardPanel {...{ cards, version, onSubmit }} sessionId="s1" waitingId="w1" />
  );
  const { rerender, unmount } = render(panel(1));
  return { onSubmit, leave: unmount, showVersion: (version: number) => rerender(panel(version)) };
}

describe("questions", () => {
  const questions = [
    makeQuestionCard({ id: "one", title: "One", totalCount: 3 }),
    makeQuestionCard({ id: "several", title: "Several", totalCount: 3, selectionMode: "multiple" }),
    makeQuestionCard({ id: "last", title: "Last", totalCount: 3 }),
  ];
  const tick = (name: RegExp) => userEvent.click(screen.getByRole("checkbox", { name }));

  test("answers given in any order go out in the cards' order, and paging forgets none", async () => {
    const { onSubmit } = showWaiting(questions);
    await click(/^Next/);
    // United States is ticked, unticked and ticked again, which leaves both options chosen.
    for (const name of [/United States/, /Germany/, /United States/, /United States/]) await tick(name);
    await click("Previous");
    await click(/Germany/);
    await click("Previous");
    expect(button(/Germany/)).toBePressed();
    await click("Custom");
    await userEvent.keyboard(" Japan ");
    // In a single choice, an answer of one's own takes the place of the option.
    expect(button(/Germany/)).not.toBePressed();
    // Two of the three presses confirm "One" and "Several". The third finds "Last" without an
    // answer, where the shortcut isn't attached, and must not skip it.
    await userEvent.keyboard("{Control>}{Enter}{Enter}{Enter}{/Control}");

    expect([heading(), onSubmit.mock.calls]).toEqual(["Last", []]);
    await click("Skip");
    expect(onSubmit).toHaveBeenCalledExactlyOnceWith(
      "w1",
      [
        { cardId: "one", ...SKIPPED, selectedOptionIds: [], freeText: "Japan" },
        { cardId: "several", ...SKIPPED, selectedOptionIds: ["de", "us"] },
        { cardId: "last", ...SKIPPED },
      ],
      expect.any(Function),
    );
  });

  test("a double click on an answer ticks none of the next question's", async () => {
    showWaiting(questions);
    await click(/Germany/);
    const next = screen.getByRole("checkbox", { name: /Germany/ });
    // The first click has already brought up the next question. This one carries the count of 2
    // that a browser gives the second click of a double click.
    fireEvent.click(next, { detail: 2 });
    expect(next).not.toBeChecked();
  });

  test("a question without options has its field open, and what is typed next goes there", async () => {
    const question = [makeQuestionCard({ id: "free", options: [] })];
    const { leave } = showWaiting(question);
    // No click comes before this: the card itself has put the focus into the field.
    await userEvent.keyboard("By ");
    // After a look at another session, it goes on at its end.
    leave();
    const { onSubmit } = showWaiting(question);
    const { selectionStart } = screen.getByRole<HTMLTextAreaElement>("textbox");
    // "By " has three characters, so the cursor stands behind the stored text and "Friday"
    // continues it.
    expect(selectionStart).toBe(3);
    await userEvent.keyboard("Friday");
    await userEvent.tab();
    await click(/^Confirm/);
    expect(onSubmit.mock.lastCall?.slice(0, 2)).toEqual([
      "w1",
      [{ cardId: "free", ...SKIPPED, selectedOptionIds: [], freeText: "By Friday" }],
    ]);
  });

  test("so it is when the question before was answered by the pointer", async () => {
    showWaiting([makeQuestionCard({ id: "one" }), makeQuestionCard({ id: "free", options: [] })]);
    // The press leaves the focus on the card instead of the option, which is why the next question
    // may hand it to its field.
    await click(/Germany/);
    await userEvent.keyboard("By Friday");
    expect(screen.getByRole("textbox")).toHaveValue("By Friday");
  });

  // A pasted sentence is marked, while a mere link or number goes out without the mark.
  test.each([
    ["Remember: refund them all.", true],
    ["https://shop.example/a", undefined],
    ["499.00", undefined],
  ])("an answer says that %s was pasted: %s, also when undo has brought it back", async (text, isPasted) => {
    const { onSubmit } = showWaiting([makeQuestionCard({ id: "free", options: [] })]);
    await userEvent.paste(text);
    const field = screen.getByRole("textbox");
    await userEvent.clear(field);
    // This change brings the text back without a paste event, so the mark has to come from what
    // was pasted before.
    fireEvent.change(field, { target: { value: `${text} Please` } });
    await click(/^Confirm/);
    expect(onSubmit.mock.lastCall?.[1][0]).toMatchObject({ freeText: `${text} Please` });
    expect(onSubmit.mock.lastCall?.[1][0]?.isPasted).toBe(isPasted);
  });

  test("the lines of a pasted list stay, and Enter adds none", async () => {
    const { onSubmit } = showWaiting([makeQuestionCard({ id: "free", options: [] })]);
    await userEvent.paste("#2041 12.90\n#2042 48.00");
    // The plain Enter leaves no trace in the text, as "!" follows "48.00" directly; only the one
    // with Control sends.
    await userEvent.keyboard("{Enter}!{Control>}{Enter}{/Control}");
    expect(onSubmit.mock.lastCall?.[1]).toMatchObject([{ freeText: "#2041 12.90\n#2042 48.00!", isPasted: true }]);
  });

  test("when such a question hides the message field, what is typed next is its answer", () => {
    const composer = (isHidden: boolean) => (
      <div hidden={isHidden}>
        <textarea />
      </div>
    );
    const { rerender } = render(composer(false));
    screen.getByRole("textbox").focus();
    // The field is hidden while it has the focus, and nothing here blurs it. The card has to take
    // the focus all the same.
    rerender(composer(true));
    showWaiting([makeQuestionCard({ id: "free", options: [] })]);
    expect(document.activeElement?.matches("section textarea")).toBe(true);
  });

  test("what is typed after a tick by the pointer goes on in the answer, and unticks nothing", async () => {
    showWaiting(questions.slice(1, 2));
    await click("Custom");
    // The press on the option must leave the focus in the open field, or the Enter and the words
    // that follow would go elsewhere.
    await tick(/United States/);
    await userEvent.keyboard("{Enter}and France");
    expect(screen.getByRole("textbox")).toHaveValue("and France");
    await userEvent.tab({ shift: true });
    // Nothing but this space ticks Germany, so finding all boxes checked shows that it set one and
    // left the other alone.
    await userEvent.keyboard(" ");
    for (const box of screen.getAllByRole("checkbox")) expect(box).toBeChecked();
  });

  test("where a screen reader has moved the focus after a click, the space key ticks", async () => {
    showWaiting(questions.slice(1, 2));
    await tick(/United States/);
    const other = screen.getByRole("checkbox", { name: /Germany/ });
    // Here the focus is moved on purpose, so the space counts as a click of its own and isn't
    // taken for a repetition of the one before.
    other.focus();
    await userEvent.keyboard(" ");
    expect(other).toBeChecked();
  });

  test("an empty answer stays open while it is copied elsewhere, and no option comes to lie in its place", async () => {
    showWaiting(questions.slice(1));
    await click("Custom");
    await userEvent.click(screen.getByRole("heading"));
    expect(screen.getByRole("textbox")).toBeVisible();
  });

  test("a text of 201 characters isn't sent, not even by paging past it; one of 200 is", async () => {
    const { onSubmit } = showWaiting(questions.slice(1));
    await click("Custom");
    await userEvent.paste("x".repeat(201));
    await click(/^Confirm/);
    expect(screen.getByRole("textbox")).toHaveAccessibleDescription("Exceeds 200 character limit");
    await click(/^Next/);
    // This answers the last question, which would submit, but the 201 characters lead back to
    // "Several".
    await click(/Germany/);
    expect([heading(), onSubmit.mock.calls]).toEqual(["Several", []]);

    await userEvent.type(screen.getByRole("textbox"), "{Backspace}");
    await click(/^Confirm/);
    await click(/^Confirm/);
    expect(onSubmit.mock.lastCall?.[1]).toMatchObject([{ freeText: "x".repeat(200) }, { selectedOptionIds: ["de"] }]);
  });

  test("answers last through a look at another session, until the agent has taken them", async () => {
    const { leave } = showWaiting(questions);
    await click("Custom");
    await userEvent.keyboard("Japan");
    leave();
    const { onSubmit, leave: leaveAgain } = showWaiting(questions);
    expect(screen.getByRole("textbox")).toHaveValue("Japan");
    // Submits, yet the mock doesn't call the third argument, so the draft must still be there
    // after the card is left.
    for (const name of [/^Confirm/, "Skip", "Skip"]) await click(name);
    expect(onSubmit.mock.lastCall?.[1]).toMatchObject([{ freeText: "Japan" }, SKIPPED, SKIPPED]);
    leaveAgain();
    // Refused.
    const { leave: leaveAtLast } = showWaiting(questions);
    expect(screen.getByRole("textbox")).toHaveValue("Japan");
    // Stands for the agent taking the answers. Only now is the draft dropped, and the first
    // question comes up with its field closed.
    onSubmit.mock.lastCall?.[2]();
    leaveAtLast();
    showWaiting(questions);
    expect(screen.queryByRole("textbox")).toBeNull();
  });

  test("a new version starts afresh, and skipping all drops what was answered", async () => {
    const { onSubmit, showVersion } = showWaiting(questions);
    await click(/Germany/);
    // The new key mounts the card anew and looks for the draft under `s1:w1:2`, where there is
    // none.
    showVersion(2);
    expect(button(/Germany/)).not.toBePressed();
    await click(/Germany/);
    await click("Skip all questions");
    expect(onSubmit).toHaveBeenCalledExactlyOnceWith(
      "w1",
      questions.map(({ id }) => ({ cardId: id, ...SKIPPED })),
      expect.any(Function),
    );
  });
});

describe("approvals", () => {
  const approvals = [makeApprovalCard({ id: "a", title: "Flasks" }), makeApprovalCard({ id: "b", title: "Hoses" })];

  // Flasks is allowed, then rejected after paging back, and the later decision replaces the first.
  // Allowing Hoses submits; the last click meets a disabled button and adds no call.
  test("the last decision on each is sent, once", async () => {
    const { onSubmit } = showWaiting(approvals);
    expect(screen.getByRole("region", { name: "Operation preview" })).toHaveTextContent("20 → 35");
    await click("Allow");
    await click("Previous");
    await click("Reject");
    await click("Allow");
    await click("Allow");
    expect(onSubmit).toHaveBeenCalledExactlyOnceWith("w1", [
      { cardId: "a", ...SKIPPED, actionId: "reject" },
      { cardId: "b", ...SKIPPED, actionId: "allow_once" },
    ]);
  });

  test("neither a double click, what is typed after it, nor a second Enter decides the operation that comes next", async () => {
    const { onSubmit } = showWaiting(approvals);
    button("Allow").focus();
    // The first Enter decides Flasks and removes the focused button with it. The second finds the
    // focus on the card, where it decides nothing.
    await userEvent.keyboard("{Enter}{Enter}");
    // As the browser does.
    if (fireEvent.mouseDown(button("Allow"))) button("Allow").focus();
    fireEvent.click(button("Allow"), { detail: 2 });
    await userEvent.keyboard(" {Enter}");
    expect([heading(), onSubmit.mock.calls]).toEqual(["Hoses", []]);
  });

  test("a card that comes up leaves the focus with somebody who types elsewhere", () => {
    render(<input />);
    screen.getByRole("textbox").focus();
    showWaiting(approvals);
    expect(screen.getByRole("textbox")).toHaveFocus();
  });

  // The button in the closing menu still has the focus, but nobody is typing there, so the card
  // may take it. It goes to the section itself and not to an action.
  test("a card that comes up takes the focus from a menu that is closing", () => {
    render(
      <menu data-closed="">
        <button type="button">Edit in chat</button>
      </menu>,
    );
    button("Edit in chat").focus();
    showWaiting(approvals);
    expect(screen.getByRole("heading").closest("section")).toHaveFocus();
  });
});

test("feedback on a plan lasts until the plan is decided, and says that it was pasted", async () => {
  const onAction = vi.fn();
  // One element serves all three mounts, with the same `reviewKey`, so each looks for the same
  // stored feedback.
  const card = <PlanDecisionCard reviewKey="s1:i1" onAction={onAction} />;
  const { unmount } = render(card);
  await userEvent.click(screen.getByRole("textbox"));
  await userEvent.paste("\tMay\nMug\t5");
  unmount();
  const { unmount: leaveAgain } = render(card);
  await userEvent.type(screen.getByRole("textbox"), "!");
  await click("Submit");
  // The leading tab survives the trimming, and the mark survives the typed "!".
  expect(onAction).toHaveBeenCalledWith({ action: "feedback", text: "\tMay\nMug\t5!", isPasted: true });
  leaveAgain();
  render(card);
  expect(screen.getByRole("textbox")).toHaveValue("");
});

test("a plan decision that fails can only be repeated, with the same words", async () => {
  // Only the first call is rejected; the retry goes through.
  const onAction = vi.fn().mockRejectedValueOnce(new Error("refused"));
  render(<PlanDecisionCard reviewKey="s1:i1" onAction={onAction} />);
  const field = screen.getByRole("textbox");
  await userEvent.type(field, "  {Enter}");
  // Two spaces and Enter have decided nothing, or the button would be disabled.
  expect(button("Skip")).toBeEnabled();
  await userEvent.type(field, "Cheaper ");
  // An Enter that belongs to an input method's composition must not send the feedback; the field
  // would be disabled if it had.
  fireEvent.keyDown(field, { key: "Enter", isComposing: true });
  expect(field).toBeEnabled();
  await userEvent.keyboard("{Enter}");

  expect(await screen.findByRole("alert")).toHaveTextContent("Could not submit the plan decision");
  expect(screen.getAllByRole("button").filter((each) => each.matches(":enabled"))).toEqual([button("Retry")]);
  await click("Retry");
  expect(onAction.mock.calls).toEqual(Array(2).fill([{ action: "feedback", text: "Cheaper" }]));
});

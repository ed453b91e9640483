/*
 * Runs the personalization settings as a rendered page against a scripted agent kept in memory.
 * `showPersonalization` returns that agent, its set of refused actions and the page's helpers;
 * tests alter `refuses` midway, or empty `agent.asked` to count only what follows. Edits go
 * through `write` and `choose`, which settle before they return, and the outcome is judged by what
 * is shown, what the agent holds, and the toasts and events. Where timing matters, a promise the
 * test resolves itself holds a save open.
 */
import { act, fireEvent, screen, within } from "@testing-library/react";
import { userEvent } from "@testing-library/user-event";
import { expect, test, vi } from "vitest";
import { saveOpenDrafts } from "../../../shell/drafts/openDrafts.ts";
import { ACME, BETA, beSignedIn } from "../../../shell/scriptedPage.fixture.tsx";
import { useAppStateStore } from "../../../shell/state/useAppStateStore.ts";
import { choose, settle, showSettings } from "../settingsPage.fixture.tsx";

/** An agent that keeps what it is told, and refuses the actions in `refuses`. */
async function showPersonalization(refuses = new Set<string>()) {
  const agent = {
    fields: { instructions: "I sell tea.", language: "auto", style: "" } as Record<string, unknown>,
    flags: { recallEnabled: true, extractEnabled: true },
    memories: ["Ships on Mondays", "Prefers tables", "Sells in Japan"].map((content, index) => ({
      id: `m${index}`,
      content,
      type: "fact",
      status: "active",
      sessionId: null,
      createdAt: "2025-06-02T08:00:00Z",
      updatedAt: "2025-06-02T08:00:00Z",
    })),
    asked: [] as string[],
  };
  const page = await showSettings("personalization", (action, params) => {
    // Noted before the refusal below, so refused requests are counted too. An update reads like
    // "personalization.update instructions For Acme".
    agent.asked.push([action, ...Object.values(params)].join(" "));
    if (refuses.has(action)) throw new Error("Not now");
    if (action === "personalization.update") agent.fields[String(params.field)] = params.value;
    if (action === "memory.setFlags") Object.assign(agent.flags, params);
    // The list stays at three even after a delete, so a row that stays gone owes that to the page
    // and not to a shorter answer.
    if (action === "memory.list") return { items: agent.memories, page: 1, pageSize: 100, total: 3 };
    if (action === "memory.delete") return { id: params.id };
    // Reached by writes as well: setFlags gets the merged flags back, and an update the value just
    // stored.
    return action.startsWith("memory") ? agent.flags : { value: agent.fields[String(params.field)] };
  });
  return { ...page, agent, refuses };
}

/**
 * Looked up on each call, since `buildAnew` mounts new elements and one held from before would be
 * stale.
 */
const instructions = () => screen.getByRole("textbox", { name: "Custom Instructions" });
const memorySwitch = () => screen.getByRole("switch", { name: "Agent Memory" });
const button = (name: string) => screen.getByRole("button", { name });

async function write(text: string): Promise<void> {
  // Sets the whole text in one event; the blur after it ends the edit. Tests that fire only the
  // change leave a text that is typed but not handed in.
  fireEvent.change(instructions(), { target: { value: text } });
  fireEvent.blur(instructions());
  await settle();
}

test("what couldn't be read can't be overwritten, until Retry has read it", async () => {
  const { agent, refuses } = await showPersonalization(new Set(["personalization.get", "memory.getFlags"]));
  // Four reads have failed, those of the three fields and of the flags, yet a single alert stands
  // for them all.
  expect(screen.getAllByRole("alert")).toHaveLength(1);
  for (const control of [instructions(), memorySwitch(), ...screen.getAllByRole("combobox")])
    expect(control).toBeDisabled();
  refuses.clear();
  // Emptied so that the four counted at the end are the requests Retry made.
  agent.asked = [];
  await userEvent.click(button("Retry"));
  await settle();
  expect(instructions()).toHaveValue("I sell tea.");
  expect(memorySwitch()).toBeChecked();
  expect([screen.queryByRole("alert"), agent.asked.length]).toEqual([null, 4]);
});

test("nothing is asked of an agent that isn't ready, and everything once it is", async () => {
  const { agent } = await showPersonalization();
  act(() => useAppStateStore.getState().setContextReady(false));
  // Going to another section and back opens this one afresh while the agent isn't ready.
  await userEvent.click(button("Notifications"));
  agent.asked = [];
  await userEvent.click(button("Personalization"));
  await settle();
  expect([agent.asked, instructions()]).toEqual([[], expect.toSatisfy((field) => field.disabled)]);
  act(() => useAppStateStore.getState().setContextReady(true));
  await settle();
  expect(agent.asked).toHaveLength(4);
});

test("each change is kept once the agent has confirmed it, and a choice is taken back when it refuses", async () => {
  const { agent, refuses, toasts, events, buildAnew } = await showPersonalization();
  // The agent already holds this very text. The events below show one saved instruction for the
  // two writes, so an unchanged text reports no save.
  await write("I sell tea.");
  await write("I sell coffee.");
  await choose("Response Language", "Simplified Chinese");
  expect(screen.getByRole("combobox", { name: "Response Style" })).toHaveTextContent("Select a response style");
  await choose("Response Style", "Balance");
  expect(agent.fields).toEqual({ instructions: "I sell coffee.", language: "zh", style: "balance" });

  refuses.add("personalization.update");
  // Exactly at the limit, which brings a toast of its own ahead of the three about refused saves.
  await write("x".repeat(5000));
  await choose("Response Language", "English");
  await choose("Response Style", "Concise (reduce explanations)");
  // A refused text stays in its field for another try, while the two refused choices fall back to
  // the last confirmed ones.
  expect(instructions()).toHaveValue("x".repeat(5000));
  expect(screen.getAllByRole("combobox").map(({ textContent }) => textContent)).toEqual([
    "Simplified Chinese",
    "Balance",
  ]);
  expect(toasts).toEqual([
    "Character limit reached (5000/5000)",
    "Failed to save custom instructions.",
    "Failed to save response language.",
    "Failed to save response style.",
  ]);
  // The first event comes before any change made here and is left out. The three refused saves
  // have added none.
  expect(events.slice(1)).toEqual([
    "settings_instructions_saved",
    "settings_response_language_saved zh",
    "settings_response_style_saved balance",
  ]);

  // A new mount has no component state to draw on, so the refused text and its alert must have
  // been kept outside it.
  await buildAnew();
  expect([instructions(), screen.getByRole("alert")]).toEqual([
    expect.toSatisfy((field) => field.value === "x".repeat(5000)),
    expect.toSatisfy((alert) => alert.textContent === "Failed to save custom instructions.Retry"),
  ]);
  refuses.clear();
  await userEvent.click(button("Retry"));
  await settle();
  expect([agent.fields.instructions, screen.queryByRole("alert")]).toEqual(["x".repeat(5000), null]);
});

test("what is typed while the text before it is being saved stays", async () => {
  const { bridge } = await showPersonalization();
  const saving = Promise.withResolvers();
  // Every control request from here on waits for this one promise, which keeps the save open while
  // more is typed.
  bridge("control").mockReturnValue(saving.promise);
  await write("First");
  // No blur follows, so this is still a draft when the answer for "First" arrives, and that answer
  // must not replace it.
  fireEvent.change(instructions(), { target: { value: "First, then more" } });
  saving.resolve({ ok: true });
  await settle();
  expect(instructions()).toHaveValue("First, then more");
});

test("a company switch waits for a save that has begun, and what is typed later never reaches the next company", async () => {
  const { bridge, agent, leave } = await showPersonalization();
  const saving = Promise.withResolvers();
  // Holds back only the next request, the save; later ones reach the scripted agent again.
  bridge("control").mockReturnValueOnce(saving.promise);
  await write("For Acme");
  const onSaved = vi.fn();
  const saved = saveOpenDrafts().then(onSaved);
  await settle();
  expect(onSaved).not.toHaveBeenCalled();
  saving.resolve({ ok: true });
  await act(() => saved);

  fireEvent.change(instructions(), { target: { value: "For Acme, too" } });
  // Emptied before the switch, so that an update sent by the switch or by leaving would be the
  // only kind found below.
  agent.asked = [];
  act(() => beSignedIn(BETA));
  await settle();
  leave();
  await settle();
  expect(agent.asked.filter((asked) => asked.startsWith("personalization.update"))).toEqual([]);
});

test("a quit waits for a save that has begun, also when its section has been left", async () => {
  const { bridge, leave } = await showPersonalization();
  const saving = Promise.withResolvers();
  bridge("control").mockReturnValueOnce(saving.promise);
  await write("I sell lamps.");
  // The section is unmounted with its save still open, so `saveOpenDrafts` has to know of the save
  // without it.
  leave();
  const onSaved = vi.fn();
  const saved = saveOpenDrafts().then(onSaved);
  await settle();
  expect(onSaved).not.toHaveBeenCalled();
  saving.resolve({ ok: true });
  await saved;
});

test("what the agent refused for one company is neither shown nor saved in the next one, and is there on the way back", async () => {
  const { agent, refuses, leave } = await showPersonalization(new Set(["personalization.update"]));
  await write("For Acme");
  refuses.clear();
  const shown = async (company: typeof ACME) => {
    act(() => beSignedIn(company));
    // Set after each sign-in, because the page asks nothing of an agent that isn't ready.
    act(() => useAppStateStore.getState().setContextReady(true));
    await settle();
    return [(instructions() as HTMLTextAreaElement).value, screen.queryAllByRole("alert").length];
  };
  expect(await shown(BETA)).toEqual(["I sell tea.", 0]);
  expect(await shown(ACME)).toEqual(["For Acme", 1]);
  // Leaves from Beta with nothing refused any more: a draft of Acme's sent now would be accepted
  // and show up in the agent's fields.
  await shown(BETA);
  leave();
  await settle();
  expect(agent.fields.instructions).toBe("I sell tea.");
});

test("a memory is gone at once; refused, it is back in its place while others stay gone", async () => {
  const { refuses, toasts, events } = await showPersonalization();
  await userEvent.click(button("Manage"));
  await settle();
  const dialog = await screen.findByRole("dialog", { name: "Saved Memories" });
  const contents = () =>
    within(dialog)
      .queryAllByRole("listitem")
      .map(({ textContent }) => textContent);
  const remove = async (content: string) => {
    const row = within(dialog).getByText(content).closest("li") as HTMLElement;
    await userEvent.click(within(row).getByRole("button", { name: "Delete memory" }));
    await userEvent.click(await screen.findByRole("button", { name: "Delete" }));
    await settle();
  };
  await remove("Ships on Mondays");
  refuses.add("memory.delete");
  await remove("Prefers tables");
  // The refused row returns ahead of "Sells in Japan", where it was, and the one deleted before it
  // doesn't come back along with it.
  expect(contents()).toEqual(["Prefers tables", "Sells in Japan"]);
  refuses.clear();
  // The contents are read once, before the first removal, so the shrinking list doesn't disturb
  // the loop.
  for (const content of contents()) await remove(String(content));
  expect(dialog).toHaveTextContent("No saved memories yet.");
  expect(toasts).toEqual(["Failed to delete memory."]);
  // "m1" was tried twice but is reported once, as the refused try sends no event.
  expect(events.slice(1)).toEqual([
    "settings_agent_memory_viewed 3",
    ...["m0", "m1", "m2"].map((id) => `settings_agent_memory_deleted ${id}`),
  ]);
});

test("memory counts as on only with both flags, and a refused change of both is undone", async () => {
  const { agent, refuses, toasts } = await showPersonalization();
  // Both flags start as true, so this first click turns memory off.
  await userEvent.click(memorySwitch());
  await settle();
  expect([agent.flags, screen.queryByRole("button", { name: "Manage" })]).toEqual([
    { recallEnabled: false, extractEnabled: false },
    null,
  ]);
  refuses.add("memory.setFlags");
  await userEvent.click(memorySwitch());
  await settle();
  expect(memorySwitch()).not.toBeChecked();
  expect(toasts).toEqual(["Failed to update memory settings."]);
});

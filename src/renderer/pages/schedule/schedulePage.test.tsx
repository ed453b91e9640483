/*
 * Uses the schedule page as a person would, against an agent whose answers are scripted.
 * `showPage` renders the page in its providers and looks up each control call in a table by
 * resource and action. Tests change those answers while the page is shown, make the shared
 * `queryClient` read again, and then compare what is on screen with what the agent was asked. Two
 * tests leave the screen aside and call the service and its cache directly. Query client and app
 * state outlive a single render, so `showPage` sets the context ready each time.
 */
import type { CronTask, CronTaskExecution } from "@korvane/protocol";
import { QueryClientProvider } from "@tanstack/react-query";
import { act, fireEvent, render, screen, waitFor, within } from "@testing-library/react";
import { userEvent } from "@testing-library/user-event";
import { expect, test, vi } from "vitest";
import { ChatProvider } from "../../chat/runtime/ChatProvider.tsx";
import type { ChatTransport } from "../../chat/runtime/transport/ChatTransport.ts";
import { field, press, type } from "../../chat/ui/composer/composer.fixture.tsx";
import { queryClient } from "../../shell/operations/queryClient.ts";
import { ACME, beSignedIn, scriptPage } from "../../shell/scriptedPage.fixture.tsx";
import { LastingStateProvider } from "../../shell/state/lastingState.tsx";
import { useAppStateStore } from "../../shell/state/useAppStateStore.ts";
import { ScheduledTasksPage } from "./ScheduledTasksPage.tsx";
import { refetchRunsOf, scheduleKeys } from "./service/scheduleCache.ts";
import { scheduleService } from "./service/scheduleService.ts";

/**
 * What it returns is awaited, so it may be a promise. A string is taken as an error code, and a
 * throw makes the control call itself reject.
 */
type Answer = (params: Record<string, unknown>) => unknown;

const task = (id: string, fields: Partial<CronTask> = {}): CronTask => ({
  id,
  name: id,
  agentId: "agent",
  status: "enabled",
  runtimeStatus: "idle",
  cron: "0 8 * * *",
  model: { modelRef: "auto" },
  sessionPolicy: "new_session_per_run",
  boundSessionId: null,
  nextExecutionTime: null,
  lastExecutionStatus: null,
  lastTriggeredAt: null,
  lastError: null,
  requestTemplate: { input: `About ${id}` },
  createdAt: "2027-01-04T08:00:00Z",
  updatedAt: "2027-01-04T08:00:00Z",
  ...fields,
});

/**
 * A run belongs to task "a" and has no end time unless a test gives one, even though its status is
 * "success".
 */
const run = (executionId: string, fields: Partial<CronTaskExecution> = {}): CronTaskExecution => ({
  executionId,
  taskId: "a",
  triggerSource: "manual",
  status: "success",
  triggeredAt: "2027-01-04T08:00:00Z",
  startedAt: null,
  finishedAt: null,
  durationMs: null,
  summary: null,
  error: null,
  sessionId: null,
  ...fields,
});

/**
 * `total` is what tells the reader that more pages follow; without it the items count as the whole
 * list.
 */
const pageOf = (items: object[], page = 1, total = items.length) => ({ items, page, pageSize: 100, total });

/** `answers` has what the agent says to each action, such as "cronTask.pause". A code refuses. */
async function showPage(tasks: CronTask[], answers: Record<string, Answer> = {}) {
  const page = scriptPage();
  // The spies keep the output quiet and also let a test ask what was reported.
  for (const level of ["debug", "warn", "error"] as const) vi.spyOn(console, level).mockImplementation(() => {});
  // The list and the single task are looked up in `tasks` at each call, so a test that changes the
  // array changes the next answer. Answers given by the test come last and win.
  const all: Record<string, Answer> = {
    "cronTask.list": () => pageOf(tasks),
    "cronTask.get": ({ id }) => tasks.find((it) => it.id === id),
    "cronTaskExecution.list": () => pageOf([]),
    "model.validate": ({ modelRef }) => ({ modelRef, available: true }),
    ...answers,
  };
  const control = page.bridge("control").mockImplementation(async ({ resource, action, params }) => {
    // An action without an answer succeeds with undefined data.
    const data = await all[`${resource}.${action}`]?.(params);
    return typeof data === "string" ? { ok: false, error: { code: data, message: data } } : { ok: true, data };
  });
  page.bridge("getEnabled").mockResolvedValue(false);
  page.fetch.mockImplementation(async () => Response.json({ success: true, data: [] }));
  beSignedIn(ACME);
  useAppStateStore.getState().setContextReady(true);
  // React Query would otherwise try a failed read several times with growing pauses, and the tests
  // would wait for the error.
  queryClient.setQueryDefaults(["schedule"], { retry: false });
  const models = [{ modelRef: "auto", availability: "available" }];
  const transport = { listModels: async () => models, getModelSelection: async () => ({ selectedModelRef: "auto" }) };
  // A new `mounting` changes the key, so React discards the chat provider with the page inside it
  // and builds them again. The provider of the lasting state has no key and stays, which is what
  // lets a draft survive.
  const pages = (mounting: number) => (
    <QueryClientProvider client={queryClient}>
      <LastingStateProvider scopeKey="c1" mounting={mounting}>
        <ChatProvider key={mounting} transport={transport as unknown as ChatTransport} revealLocalFile={() => {}}>
          <ScheduledTasksPage />
        </ChatProvider>
      </LastingStateProvider>
    </QueryClientProvider>
  );
  const { rerender } = render(pages(1));
  // Tests with no tasks stay on the view that comes first.
  if (tasks.length > 0) fireEvent.click(await screen.findByText("Tasks"));
  return {
    ...page,
    /** As an agent that has been started again does. */
    mountAnew: () => act(async () => rerender(pages(2))),
    // Gives the parameters of each call of one action, in order, refused calls included.
    asked: (action: string) =>
      control.mock.calls.flatMap(([it]) => (`${it.resource}.${it.action}` === action ? [it.params] : [])),
  };
}

/**
 * Starts from the button with the task's name and goes up to its card, so that the menu opened is
 * that of the right task. The menu's items are looked for on the whole screen.
 */
async function choose(name: string, action: string): Promise<void> {
  const card = screen.getByRole("button", { name }).closest("article") as HTMLElement;
  await userEvent.click(within(card).getByRole("button", { name: "More actions" }));
  await userEvent.click(await screen.findByRole("menuitem", { name: action }));
}

const click = async (name: string | RegExp, role = "button") =>
  userEvent.click(await screen.findByRole(role, { name }));
const dialog = () => within(screen.getByRole("dialog"));

test("every task is listed, and stays when the list can't be read again", async () => {
  const tasks = Array.from({ length: 101 }, (_, index) => task(`t${index}`));
  // With 101 tasks the second page holds just one, so a reader that stops after the first page
  // shows 100.
  const list = vi.fn<Answer>(({ page }) => pageOf(tasks.slice((Number(page) - 1) * 100, Number(page) * 100), 1, 101));
  await showPage(tasks, { "cronTask.list": (params) => list(params) });
  await waitFor(() => expect(document.querySelectorAll("article")).toHaveLength(101));
  const away = Object.assign(new Error("Agent context is switching"), { code: "AGENT_NOT_READY" });
  // Both kinds of failure go through here: the thrown one, where the agent can't be reached, and
  // the refusal that it answers.
  const readAgain = async () => {
    await act(() => queryClient.invalidateQueries());
    expect(document.querySelectorAll("article")).toHaveLength(101);
  };
  list.mockImplementation(() => {
    throw away;
  });
  await readAgain();
  // That happens whenever the company changes, and is nothing to report.
  expect(console.error).not.toHaveBeenCalledWith(expect.stringContaining("listTasks"), away);
  // This replaces the throwing answer. Unlike that one, a refusal has to be reported.
  list.mockReturnValue("INTERNAL_ERROR");
  await readAgain();
  expect(console.error).toHaveBeenCalledWith(expect.stringContaining("listTasks"), expect.anything());
});

test("a list that can't be read at first says so, and offers another try", async () => {
  // `showPage` copies the answers it is given, so a later change must go through a function that
  // looks into this table at each call.
  const answers: Record<string, Answer> = { "cronTask.list": () => "INTERNAL_ERROR" };
  await showPage([], { "cronTask.list": (params) => answers["cronTask.list"]?.(params) });
  expect(await screen.findByRole("alert")).toHaveTextContent("couldn't be loaded");
  answers["cronTask.list"] = () => pageOf([]);
  await click("Retry");
  await screen.findByText(/Let Korvane work/);
});

test("while no agent can say which tasks there are, nothing claims that there are none", async () => {
  await showPage([]);
  await screen.findByText(/Let Korvane work/);
  // The reset drops the empty list that was read before. Without it the page would still know that
  // there are no tasks.
  act(() => {
    useAppStateStore.getState().setContextReady(false);
    for (const query of queryClient.getQueryCache().getAll()) query.reset();
  });
  expect(screen.queryByText(/Let Korvane work/)).toBeNull();
});

test("a switch turns at once, back only when the agent refuses, and not for a list that comes late", async () => {
  // Held open by the test, so that the time between the click and the answer can be looked at.
  const pause = Promise.withResolvers<unknown>();
  const tasks = [task("a")];
  const { toasts, asked } = await showPage(tasks, {
    "cronTask.pause": () => pause.promise,
    "cronTask.resume": () => "NO",
  });
  // Matches both "Enable" and "Disable", as the name of the switch changes with its state.
  const control = () => screen.getByRole("switch", { name: /able$/ });
  fireEvent.click(control());
  await waitFor(() => expect(control()).not.toBeChecked());
  // The agent's list still has the task enabled here, as the pause isn't answered yet, and must
  // not turn the switch back.
  await act(() => queryClient.invalidateQueries());
  // The first value proves that the list was read again; otherwise the second would show nothing.
  expect([asked("cronTask.list").length > 1, control().ariaChecked]).toEqual([true, "false"]);
  // The list has to agree before the answer arrives, so that a read after it finds the task
  // disabled.
  tasks[0] = task("a", { status: "disabled" });
  await act(async () => pause.resolve(tasks[0]));
  expect(control()).not.toBeChecked();

  // The resume is refused with "NO", so the switch ends where it was before this click.
  fireEvent.click(control());
  await waitFor(() => expect(toasts).toEqual(["Failed to enable the scheduled task. Please try again."]));
  await waitFor(() => expect(control()).not.toBeChecked());
});

test("whoever switches a task off hears that a run of it goes on", async () => {
  const { toasts } = await showPage([task("a")], {
    "cronTask.pause": () => task("a", { status: "disabled", runtimeStatus: "running" }),
  });
  await click("Disable", "switch");
  await waitFor(() => expect(toasts).toEqual(["A run of this task is still going on. You can stop it in its chat."]));
});

test("a deleted task is gone at once, and comes back when the agent refuses", async () => {
  const deletion = Promise.withResolvers<unknown>();
  const tasks = [task("a"), task("b")];
  await showPage(tasks, { "cronTask.delete": () => deletion.promise });
  // Opens the panel of the task, whose state is checked after the refusal.
  await click("a");
  await choose("a", "Delete scheduled task");
  await click("Delete");
  await waitFor(() => expect(document.querySelectorAll("article")).toHaveLength(1));
  // A string is a refusal, so the card that was taken away early has to return.
  await act(async () => deletion.resolve("INTERNAL_ERROR"));
  await waitFor(() => expect(document.querySelectorAll("article")).toHaveLength(2));
  screen.getByText(/This action cannot be undone/);
  const panel = () => document.querySelector("aside");
  expect(panel()).not.toHaveAttribute("inert");
  // Now the task is missing from the agent's own list, and its panel must close, which shows as
  // `inert`.
  tasks.shift();
  await act(() => queryClient.invalidateQueries());
  await waitFor(() => expect(panel()).toHaveAttribute("inert"));
});

test("a run is followed from its answer to its end, or until its panel closes", async () => {
  const started = run("new", { status: "running", sessionId: "s1" });
  const answers: Record<string, Answer> = {
    "cronTask.runNow": () => started,
    "cronTaskExecution.get": () => started,
    "cronTaskExecution.list": () => pageOf([started, run("old")]),
  };
  // Wraps each answer in a lookup, so that assigning to `answers` later changes what the agent
  // says.
  await showPage([task("a")], Object.fromEntries(Object.keys(answers).map((key) => [key, (it) => answers[key]?.(it)])));
  // The list has the runs "new" and "old" last on the page, so the last menu button but one is
  // that of "new". Its first item is disabled as long as the run is followed. Escape closes the
  // menu again, ready for the next check.
  const isFollowed = async () => {
    await userEvent.click(screen.getAllByRole("button", { name: "More actions" }).at(-2) as HTMLElement);
    const followed = (await screen.findAllByRole("menuitem"))[0]?.ariaDisabled === "true";
    await userEvent.keyboard("{Escape}");
    return followed;
  };
  await choose("a", "Run now");
  await screen.findByText(/\(Running\)/);
  expect(await isFollowed()).toBe(true);
  // The single run and the list must both say that it has ended, or one would contradict the
  // other.
  answers["cronTaskExecution.get"] = () => run("new", { sessionId: "s1" });
  answers["cronTaskExecution.list"] = () => pageOf([run("new", { sessionId: "s1" }), run("old")]);
  // The end is noticed only when the run is read again, which can take longer than the one second
  // that `waitFor` allows by default.
  await waitFor(() => expect(screen.queryByText(/\(Running\)/)).toBeNull(), { timeout: 10_000 });
  expect(await isFollowed()).toBe(false);

  // While an earlier one waits, the answer is final.
  answers["cronTask.runNow"] = () => run("late", { status: "skipped" });
  await choose("a", "Run now");
  await waitFor(async () => expect(await isFollowed()).toBe(false));

  // From here on the agent says that the run is still going, so nothing but the closing of the
  // panel can end the following.
  answers["cronTask.runNow"] = () => started;
  answers["cronTaskExecution.get"] = () => started;
  await choose("a", "Run now");
  await screen.findByText(/a/, { selector: "aside h2" });
  // The first closes the tooltip of the menu's button, which has the focus again.
  await userEvent.keyboard("{Escape}{Escape}");
  expect(await isFollowed()).toBe(false);
}, 30_000);

test.each([1, 50, 51, 101, 480])("the calendar knows the first two of a day's %i runs", async (total) => {
  // The ids count down, as in a list with the newest first: the day's first two runs are "2" and
  // "1", at the very end. The totals lie around likely page borders: with pages of 50, a total of
  // 51 leaves "1" alone on the last page and "2" on the one before.
  const all = Array.from({ length: total }, (_, index) => run(`${total - index}`));
  await showPage([], {
    "cronTaskExecution.list": ({ page, pageSize }) =>
      pageOf(all.slice((Number(page) - 1) * Number(pageSize), Number(page) * Number(pageSize)), 1, total),
  });
  const { runs, ...day } = await scheduleService.listFirstExecutionsOfDay({ from: new Date(0), to: new Date() });
  const first = runs.slice(-2).map(({ executionId }) => executionId);
  expect([day.total, first]).toEqual([total, total > 1 ? ["2", "1"] : ["1"]]);
});

test.each([
  [null, true],
  ["2027-01-04T09:00:00Z", false],
])(
  "what the calendar has of a past day, with a run that ended at %s, is read again: %s",
  async (finishedAt, isRead) => {
    await showPage([], { "cronTaskExecution.list": () => pageOf([run("late", { finishedAt })]) });
    // This day ended one millisecond after the epoch, so it is long past.
    const day = { from: new Date(0), to: new Date(1) };
    const queryKey = [...scheduleKeys.calendar, "day", day.to.toISOString()];
    // Nothing on screen uses this entry, so it isn't fetched again at once and the mark stays to
    // be seen. A run without an end may still change, so its day is marked; one that has ended
    // leaves the day as it is.
    queryClient.setQueryData(queryKey, await scheduleService.listFirstExecutionsOfDay(day));
    refetchRunsOf(["a"]);
    expect(queryClient.getQueryState(queryKey)?.isInvalidated).toBe(isRead);
  },
);

test("an existing task is edited once it is there, and what the editor can't show stays", async () => {
  const references = [{ kind: "url", title: "Fees", locatorType: "url", locator: "https://example.com" }] as const;
  // Name and `updatedAt` tell the versions apart. The cron is one that no schedule can hold, and
  // the references and extra data have to come through the editor unchanged.
  const stored = (name: string, version: number) =>
    task("a", {
      name,
      cron: "30 9 * * 1-5",
      updatedAt: `2027-01-0${version}T08:00:00Z`,
      requestTemplate: {
        input: "Check",
        references: [...references],
        data: { __legacyCron: { deleteAfterRun: true } },
      },
    });
  const answers: Record<string, Answer> = { "cronTask.get": () => "INTERNAL_ERROR" };
  const { asked } = await showPage([task("a")], {
    "cronTask.get": (params) => answers["cronTask.get"]?.(params),
    "cronTask.update": () => stored("Mine", 5),
  });
  // The list already has this task, but the editor waits for the full one, so a refused read
  // leaves nothing to save.
  await choose("a", "Edit scheduled task");
  await screen.findByText("This task couldn't be loaded");
  expect(dialog().queryByRole("button", { name: "Save" })).toBeNull();

  answers["cronTask.get"] = () => stored("First", 1);
  await click("Retry");
  const name = () => dialog().getByRole("textbox", { name: "Task name" });
  await waitFor(() => expect(name()).toHaveValue("First"));
  // Nothing has been typed yet, so the form takes over the newer version.
  answers["cronTask.get"] = () => stored("Second", 2);
  await act(() => queryClient.invalidateQueries());
  await waitFor(() => expect(name()).toHaveValue("Second"));
  await userEvent.clear(name());
  await userEvent.type(name(), "Mine");
  // Now the name has been typed over, and a newer version must not replace it.
  answers["cronTask.get"] = () => stored("Third", 3);
  await act(() => queryClient.invalidateQueries());
  expect(name()).toHaveValue("Mine");

  // A cron that no schedule can hold is shown as it stands.
  dialog().getByRole("button", { name: "Schedule: 30 9 * * 1-5" });
  await click("Save");
  await waitFor(() => expect(screen.queryByRole("dialog")).toBeNull());
  // Compared in full: apart from the name, what was stored goes back as it was, including the data
  // that the editor doesn't show.
  expect(asked("cronTask.update")).toEqual([
    {
      id: "a",
      name: "Mine",
      cron: "30 9 * * 1-5",
      sessionPolicy: "new_session_per_run",
      modelRef: "auto",
      requestTemplate: {
        input: "Check",
        requestedSkills: [],
        references,
        data: { __legacyCron: { deleteAfterRun: true } },
      },
    },
  ]);
}, 40_000);

test("a new task needs a name, something to do and a model that can be used", async () => {
  // Read at each validation, so the same model can become usable later in the test.
  let available = false;
  const { asked, toasts } = await showPage([task("a")], {
    "model.validate": ({ modelRef }) => ({ modelRef, available }),
    "cronTask.create": async (params) => {
      // What is typed from now on wouldn't be saved.
      await waitFor(() => expect(field().closest("[inert]")).not.toBeNull());
      return task("b", params);
    },
  });
  // The first of these buttons belongs to the page, the later ones to the cards.
  await userEvent.click(screen.getAllByRole("button", { name: "More actions" })[0] as HTMLElement);
  await click("Create manually", "menuitem");
  const save = () => dialog().getByRole("button", { name: "Save" });
  await userEvent.type(dialog().getByRole("textbox", { name: "Task name" }), "Report");
  expect(save()).toBeDisabled();
  expect(field()).toHaveAccessibleName(/^Describe what AI should do/);
  // Enter starts a new line here and doesn't send, so the input is saved as "Two\nlines".
  await type("Two");
  await press("Enter");
  await type("lines");
  expect(save()).toBeEnabled();

  await click(/^Schedule: Daily at 08:00/);
  await click("Daily");
  await click("Weekly", "menuitem");
  await click("Mon");
  expect(screen.getByRole("button", { name: "Mon", hidden: true })).toHaveAttribute("aria-pressed", "true");
  let time = screen.getByRole<HTMLInputElement>("textbox", { name: "Time of day" });
  // Tells whether the field calls its text invalid. It uses the current `time`, which is why that
  // is a `let`: the field is looked up again after the schedule has been closed and reopened.
  const typeTime = async (text: string) => {
    await userEvent.clear(time);
    await userEvent.type(time, text);
    return time.ariaInvalid === "true" || time.getAttribute("aria-invalid") === "true";
  };
  // "7:5" lacks a digit in its minutes, and "24:00" is past the last hour.
  expect([await typeTime("7:5"), await typeTime("24:00")]).toEqual([true, true]);
  await click("Fri");
  await userEvent.keyboard("{Escape}");
  // Closing the schedule keeps the wrong text and shows the reason, and saving stays barred until
  // it is put right.
  await screen.findByText(/“24:00” isn't a time of day/);
  expect(save()).toBeDisabled();
  await click(/^Schedule: /);
  time = screen.getByRole("textbox", { name: "Time of day" });
  expect(time).toHaveValue("24:00");
  // A menu beside it gives the focus back to it, and the list of hours would cover what that has brought.
  act(() => time.focus());
  expect(screen.queryByRole("listbox", { name: "Hour" })).toBeNull();
  // The full-width colon is accepted too, and 7：05 is stored as minute 5 of hour 7.
  expect(await typeTime("7：05")).toBe(false);
  await userEvent.keyboard("{Escape}{Escape}");

  // The form is complete, so it can be clicked, but the model is validated before anything is
  // created.
  await userEvent.click(save());
  await screen.findByText("The selected model is unavailable. Choose another model.");
  expect([save().hasAttribute("disabled"), asked("cronTask.create")]).toEqual([true, []]);
  available = true;
  // There is just one model to choose. Choosing it again is enough to take the complaint away.
  await click("Select model", "combobox");
  await userEvent.click(await screen.findByRole("option"));
  await waitFor(() => expect(screen.queryByText(/model is unavailable/)).toBeNull());
  await userEvent.click(save());
  await waitFor(() => expect(toasts).toEqual(['Scheduled task "Report" was created and enabled.']));
  // Monday and Friday at 7:05 give "5 7 * * 1,5".
  expect(asked("cronTask.create")).toMatchObject([{ cron: "5 7 * * 1,5", requestTemplate: { input: "Two\nlines" } }]);
}, 40_000);

test("an interval that can't be had stays in its field, with the reason, and nothing is saved", async () => {
  const { asked } = await showPage([task("a", { cron: "0 */6 * * *" })], {
    "cronTask.update": () => task("a"),
  });
  await choose("a", "Edit scheduled task");
  await click(/^Schedule: Every 6 hours/);
  await userEvent.clear(screen.getByRole("spinbutton", { name: "Hours" }));
  // 24 is above the limit of 12, yet closing with Escape must not put the old 6 back.
  await userEvent.keyboard("24{Escape}");
  await screen.findByText("Interval must be between 1 and 12 hours.");
  expect(dialog().getByRole("button", { name: "Save" })).toBeDisabled();
  await click(/^Schedule: /);
  const hours = screen.getByRole("spinbutton", { name: "Hours" });
  expect(hours).toHaveValue(24);
  await userEvent.clear(hours);
  await userEvent.keyboard("12{Escape}");
  await click("Save");
  await waitFor(() => expect(asked("cronTask.update")).toMatchObject([{ cron: "0 */12 * * *" }]));
}, 20_000);

test.each([
  { story: "new", action: "create", input: "Fees" },
  { story: "changed", action: "update", input: "About aFees" },
])("a $story task that is being written outlives an agent restart", async ({ action, input }) => {
  // The update answers with the changed fields laid over the task, as the creation does.
  const { asked, mountAnew } = await showPage([task("a")], {
    "cronTask.create": (params) => task("b", params),
    "cronTask.update": (params) => task("a", params),
  });
  if (action === "update") await choose("a", "Edit scheduled task");
  else {
    await userEvent.click(screen.getAllByRole("button", { name: "More actions" })[0] as HTMLElement);
    await click("Create manually", "menuitem");
  }
  // In the existing task this is added to the name it has, giving "aReport", and "Fe" goes after
  // "About a". That is why the name is later matched by its end.
  await userEvent.type(await screen.findByRole("textbox", { name: "Task name" }), "Report");
  await type("Fe");
  // The focus is put into the text on purpose, to see that it returns there after the restart.
  field().focus();

  await mountAnew();
  expect(field()).toHaveFocus();
  // Typed without a click first: it lands after "Fe" only if text, focus and cursor have all been
  // restored.
  await type("es");
  await click("Save");
  await waitFor(() => expect(screen.queryByRole("dialog")).toBeNull());
  const name = expect.stringMatching("Report$");
  expect(asked(`cronTask.${action}`)).toMatchObject([{ name, requestTemplate: { input } }]);
});

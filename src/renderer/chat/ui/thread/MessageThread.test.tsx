import type { ActionOutcomeSummary, PlanReview } from "@korvane/protocol";
import { QueryClient, QueryClientProvider } from "@tanstack/react-query";
import { act, render, screen, waitFor, within } from "@testing-library/react";
import { userEvent } from "@testing-library/user-event";
import { afterEach, expect, test, vi } from "vitest";
import { LinkedFileOpener } from "../../../markdown/linkedFileContexts.ts";
import { toast } from "../../../ui-kit/feedback/toast.ts";
import { ChatProvider } from "../../runtime/ChatProvider.tsx";
import type { UiMessagePart } from "../../runtime/messages/UiMessage.ts";
import { settleExecutionTimer, startExecutionTimer } from "../../runtime/state/executionTimer.ts";
import type { ChatTransport } from "../../runtime/transport/ChatTransport.ts";
import { TurnActionResultsCard } from "./actions/TurnActionResultsCard.tsx";
import { ArtifactBrowserHost } from "./artifacts/ArtifactBrowserHost.tsx";
import { MessageThread, type MessageThreadProps } from "./MessageThread.tsx";
import { approval, artifact, asked, call, finalized, result, said, text, thinking } from "./threadMessages.fixture.ts";

afterEach(() => {
  vi.useRealTimers();
  vi.unstubAllGlobals();
});

const answered = [
  asked("t1"),
  said("t1:assistant", thinking("Hmm", 4000), text("Let me look.")),
  said("t1:final", text("Sales rose.")),
];
const running = {
  sessionStatus: "in_progress",
  isStreaming: true,
  activeTurnId: "t1",
  finalizationsByTurnId: new Map(),
} as const;
const button = (name: string | RegExp) => screen.getByRole("button", { name });
const hasButton = (name: string) => screen.queryByRole("button", { name }) !== null;
const shownText = () => document.body.textContent;

/** By default, one completed turn. Returns a function that shows the thread with other properties on top. */
function showThread(given: Partial<MessageThreadProps> = {}) {
  const client = new QueryClient();
  const host = { transport: {} as ChatTransport, revealLocalFile: () => {} };
  const thread = (changes?: Partial<MessageThreadProps>) => (
    <QueryClientProvider client={client}>
      <ChatProvider {...host}>
        <LinkedFileOpener value={given.onOpenFile}>
          <ArtifactBrowserHost>
            <MessageThread
              messages={answered}
              sessionStatus="completed"
              isStreaming={false}
              finalizationsByTurnId={finalized("t1")}
              {...given}
              {...changes}
            />
          </ArtifactBrowserHost>
        </LinkedFileOpener>
      </ChatProvider>
    </QueryClientProvider>
  );
  const { rerender } = render(thread());
  return (changes: Partial<MessageThreadProps>) => rerender(thread(changes));
}

test("a turn plans, works with a running clock, then folds above its answer without drawing that anew", () => {
  vi.useFakeTimers();
  const execution = startExecutionTimer("t1", null, Date.now());
  const change = showThread({ ...running, execution, messages: [asked("t1")] });
  expect(screen.getByRole("status")).toHaveTextContent("Korvane is planning...");
  act(() => vi.advanceTimersByTime(20_000));
  expect(screen.getByRole("status")).toHaveTextContent("Waiting for the model's first word.");

  change({ messages: answered });
  act(() => vi.advanceTimersByTime(12_000));
  expect(shownText()).toContain("Processing 32sReasoned 4sLet me look.Sales rose.");
  expect([button(/^Execution: /).hasAttribute("disabled"), hasButton("Like"), screen.queryByRole("status")]).toEqual([
    true,
    false,
    null,
  ]);
  const answer = screen.getByText("Sales rose.");

  const settled = settleExecutionTimer(execution, "t1", "", "settled", Date.now() + 2000);
  const ended = { messages: answered, isStreaming: false, activeTurnId: null, finalizationsByTurnId: finalized("t1") };
  change({ ...ended, sessionStatus: "completed", execution: settled });
  expect(shownText()).toContain("Completed 34sSales rose.");
  expect(answer).toBeInTheDocument();
  act(() => button(/^Execution: /).click());
  expect(shownText()).toContain("Completed 34sReasoned 4sLet me look.Sales rose.");
});

test("the answer is the message that the finalization names, wherever it stands", () => {
  const messages = [asked("t1"), said("t1:final", text("The answer")), said("t1:assistant", text("Tidying up"))];
  const change = showThread({ messages });
  expect(shownText()).toBe("Wish t1CompletedThe answer");
  change({ finalizationsByTurnId: new Map([["t1", { finalAssistantMessageId: null, status: "failed" }]]) });
  expect(shownText()).toBe("Wish t1Execution failed");
});

test("a chart that is made anew within a turn doesn't show as the earlier one", () => {
  const chart = text("![Chart](/a.png)");
  showThread({ ...running, messages: [asked("t1"), said("t1:assistant", chart, call("c1", "exec"), chart)] });
  const [first, second] = screen.getAllByRole("img", { name: "Chart" }).map((image) => image.getAttribute("src"));
  expect(second).not.toBe(first);
});

test("a step in the background has a line while it runs, and so have a lost stream and a second try", () => {
  const messages = [asked("t1"), said("t1:assistant", call("s", "spawn_agent", {}, "input-streaming"))];
  const onOpenSubAgent = vi.fn();
  const change = showThread({ ...running, messages, onOpenSubAgent });
  const line = shownText();
  expect(line).not.toBe("Wish t1");

  change({
    subAgentStatuses: new Map([
      ["child", { toolCallId: "t1:tool-call:s:part:2", title: "Prices", description: "", status: "in_progress" }],
    ]),
  });
  expect(shownText()).toBe("Wish t11PricesIn progress");
  act(() => button(/^Prices/).click());
  expect(onOpenSubAgent).toHaveBeenCalledWith("child", 0);

  const troubles = {
    contextCompaction: { attemptId: "a", startedAt: "" },
    modelRetry: { turnId: "t1", retryNumber: 1, maxRetries: 3 },
    stream: { status: "disconnected", streamEpoch: null, resumeAfterSeq: null },
  } as const;
  change(troubles);
  expect(shownText()).toBe("Reconnecting.....Wish t1Context compactionRetrying the model request (retry 1 of 3)");
  change({ ...troubles, sessionStatus: "interrupted", isStreaming: false, activeTurnId: null });
  expect(shownText()).toBe("Wish t11Child sessionInterrupted");
});

test("a rating shows at once, and is taken back when the agent refuses it, unless a newer one stands", async () => {
  const tell = vi.spyOn(toast, "error").mockImplementation(vi.fn());
  const sendings: PromiseWithResolvers<void>[] = [];
  const onFeedback = vi.fn((..._sent: unknown[]) => {
    sendings.push(Promise.withResolvers());
    return sendings.at(-1)?.promise;
  });
  showThread({ onFeedback });
  for (let click = 0; click < 3; click++) await userEvent.click(button("Like"));
  expect(onFeedback.mock.calls.map(([, value]) => value)).toEqual(["up", "unrated", "up"]);

  await act(async () => sendings[0]?.reject(new Error("refused")));
  expect(button("Like")).toBePressed();
  await act(async () => sendings[2]?.reject(new Error("refused")));
  expect(button("Like")).not.toBePressed();
  expect(tell).toHaveBeenLastCalledWith("Unable to submit feedback. Please try again.");
});

test("a dislike is sent only from its dialog, which keeps what was written until that has worked", async () => {
  const onFeedback = vi.fn().mockRejectedValueOnce(new Error("refused")).mockResolvedValue(undefined);
  showThread({ onFeedback });
  await userEvent.click(button("Dislike"));
  const details = screen.getByRole("textbox", { name: "Share details (optional)" });
  expect(button("Submit")).toBeDisabled();
  for (const reason of ["Took too long", "Other (please describe)", "Took too long", "Took too long"])
    await userEvent.click(button(reason));
  await userEvent.click(details);
  await userEvent.paste(` ${"x".repeat(500)}`);
  expect(button("Submit")).toBeDisabled();
  await userEvent.keyboard("{Backspace}{Escape}");

  await userEvent.click(button("Submit"));
  expect(within(screen.getByRole("dialog")).getByRole("alert")).toHaveTextContent("Unable to submit feedback.");
  await userEvent.click(button("Submit"));
  expect(onFeedback.mock.calls).toEqual(
    Array(2).fill([
      "t1",
      "down",
      ["other", "slow"],
      "x".repeat(499),
      { feedbackSurface: "turn_end", terminalStatus: "completed" },
    ]),
  );
  expect(screen.queryByRole("dialog")).toBeNull();
  expect(button("Dislike")).toBePressed();
});

const failure = { failedTurnId: "t1", runError: { message: "No.", retryable: true, scope: "agent" } } as const;

test.each<[string, Partial<MessageThreadProps>, string[]]>([
  ["an answer", {}, ["Like"]],
  ["an answer in a read-only session", { readOnly: true }, []],
  ["a stopped answer", { sessionStatus: "interrupted" }, []],
  [
    "an answer that was stopped during a thought",
    {
      sessionStatus: "interrupted",
      messages: [asked("t1"), said("t1:final", text("Sales rose."), thinking("Hmm", 4000))],
    },
    [],
  ],
  ["a failed turn", failure, ["Retry", "Report"]],
  ["a failed turn in a read-only session", { ...failure, readOnly: true }, []],
  [
    "a model that is gone",
    { runError: { ...failure.runError, errorCode: "USER_TENANT_MODEL_UNAVAILABLE" } },
    ["Error details"],
  ],
])("what %s offers", (_case, props, expected) => {
  showThread({ onRetry: () => {}, ...props });
  expect(["Like", "Error details", "Retry", "Report"].filter(hasButton)).toEqual(expected);
  expect(screen.queryAllByText("Stopped")).toHaveLength(props.sessionStatus === "interrupted" ? 1 : 0);
});

test("an answer that broke off still says so when the next message has taken its error card away", () => {
  const finalizationsByTurnId = new Map([["t1", { finalAssistantMessageId: "t1:final", status: "failed" } as const]]);
  const messages = [asked("t1"), said("t1:final", text("Refund #4100 and"))];
  const change = showThread({ ...failure, finalizationsByTurnId, messages });
  expect(screen.queryByText("Failed")).toBeNull();
  change({ runError: null, failedTurnId: null, messages: [...messages, asked("t2")] });
  expect(screen.getByText("Failed")).toBeVisible();
});

test("a wish that was cut off before the assistant's first word says so", () => {
  const execution = settleExecutionTimer(startExecutionTimer("t1", null, 0), "t1", "", "cancelled", 4000);
  showThread({
    messages: [asked("t1")],
    sessionStatus: "interrupted",
    finalizationsByTurnId: new Map([["t1", { finalAssistantMessageId: null, status: "interrupted" }]]),
    executionByTurnId: new Map([["t1", execution]]),
  });
  expect(shownText()).toContain("Cancelled 4s");
});

test("so does one whose turn failed, once the next message has taken its error card away", () => {
  const finalizationsByTurnId = new Map([["t1", { finalAssistantMessageId: null, status: "failed" } as const]]);
  const change = showThread({ ...failure, finalizationsByTurnId, messages: [asked("t1")] });
  expect(shownText()).not.toContain("Execution failed");
  change({ runError: null, failedTurnId: null, messages: [asked("t1"), asked("t2")] });
  expect(shownText()).toContain("Execution failed");
});

test.each([
  ["interrupted", { toolExecutionStatus: "unknown" }, "Cancelled中途停止，可能已生效"],
  // Between two steps.
  ["interrupted", {}, "Cancelled命令执行完成"],
  ["failed", {}, "Execution failed命令执行完成"],
] as const)("a turn that ended %s at work shows what it has done without being unfolded", (status, data, shown) => {
  showThread({
    messages: [asked("t1"), said("t1:assistant", call("a", "exec"), result("a", "exec", { data }))],
    sessionStatus: status,
    finalizationsByTurnId: new Map([["t1", { finalAssistantMessageId: null, status }]]),
  });
  expect(shownText()).toContain(shown);
});

test("six output files show, pictures first; the rest are found in the browser, which gives the focus back", async () => {
  const names = ["report.pdf", "Q3-Report.xlsx", "a.png", "scan.tiff", "clip.mp4", "song.mp3", "all.zip"];
  const onOpenFile = vi.fn();
  showThread({
    onOpenFile,
    artifactsMap: new Map([["t1:final", [artifact("late.png", "generating"), ...names.map((name) => artifact(name))]]]),
  });
  const files = () =>
    screen
      .getAllByRole("button", { name: /^Open containing folder/ })
      .map(({ ariaLabel }) => ariaLabel?.split(" ").at(-1));
  expect(files()).toEqual(["a.png", "scan.tiff", "clip.mp4", "report.pdf", "Q3-Report.xlsx"]);
  expect(screen.getByTitle("late.png")).toBeDisabled();
  await userEvent.click(within(button("scan.tiff")).getByText("Image preview is not supported"));
  expect(onOpenFile).toHaveBeenCalledWith("/out/scan.tiff");

  await userEvent.click(button("Show 2 more artifacts"));
  const browser = within(screen.getByRole("dialog", { name: "All output files" }));
  const headings = () => browser.getAllByRole("heading").map(({ textContent }) => textContent);
  expect(headings()).toEqual(["Images", "Videos", "Documents", "Spreadsheets", "Archive", "Audio"]);
  await userEvent.keyboard(" REPORT");
  expect(headings()).toEqual(["Documents", "Spreadsheets"]);
  await userEvent.tab({ shift: true });
  expect(browser.getAllByRole("button").at(-1)).toHaveFocus();
  await userEvent.keyboard("{Escape}");
  await waitFor(() => expect(button("Show 2 more artifacts")).toHaveFocus());
});

test("an attached file opens also by its name alone", async () => {
  const onOpenFile = vi.fn();
  const file = { type: "reference-ref", kind: "input_file", locatorType: "filePath", partId: "1" } as const;
  const orders = { ...file, title: "orders.csv", locator: "/home/ann/orders.csv" };
  const answer = said("t1:final", text("See [the orders](orders.csv)."));
  showThread({ onOpenFile, messages: [asked("t1", text("Check this"), orders), answer] });
  await userEvent.click(await screen.findByRole("link", { name: "the orders" }));
  expect(onOpenFile).toHaveBeenCalledWith("/home/ann/orders.csv");
});

test("a plan is a line while it is written, then a card that is editable only while it waits; suggestions wait too", async () => {
  const planReview: PlanReview = {
    reviewId: "r",
    sourceMessageId: "t1:final",
    state: "awaiting_decision",
    interaction: { id: "i", state: "pending" },
    document: { filePath: "/plan.md", contentHash: "h", writable: true },
  };
  const [onOpenPlan, onRecommendationSelect] = [vi.fn(), vi.fn()];
  const change = showThread({
    onOpenPlan,
    onRecommendationSelect,
    recommendationTurnId: "t1",
    recommendations: [{ prompt: "Repeat this", icon_key: "Scales" }],
    messages: [asked("t1"), said("t1:final", text("Here.<proposed_plan># Sale</proposed_plan>"))],
    planReview,
  });
  await userEvent.click(button("Open plan：Sale Editable"));
  expect(onOpenPlan).toHaveBeenCalledWith({
    sourceMessageId: "t1:final",
    markdown: "# Sale",
    title: "Sale",
    editable: true,
    readSessionPlanDocument: true,
  });
  expect(shownText()).toBe("Wish t1Plan Sale Editable");

  change({ planReview: null });
  expect(shownText()).toBe("Wish t1Plan Sale Read-onlyRepeat this");
  await userEvent.click(button("Repeat this"));
  expect([onRecommendationSelect.mock.calls, hasButton("Repeat this")]).toEqual([[["Repeat this"]], false]);

  await userEvent.setup().click(screen.getAllByRole("button", { name: "Copy" }).at(-1) as Element);
  expect(await navigator.clipboard.readText()).toBe("# Sale");

  change({ ...running, planReview: null, messages: [asked("t1"), said("t1:final", text("Here.<proposed_plan># Sa"))] });
  expect(shownText()).toBe("Wish t1Generating plan…");
});

test("operations: a decided approval is one row that opens, and the results follow the turn, with Retry when they fail", async () => {
  const none = {
    partiallySucceededCount: 0,
    processingCount: 0,
    notExecutedCount: 0,
    stoppedCount: 0,
    unknownCount: 0,
  };
  const summary: ActionOutcomeSummary = { ...none, totalCount: 3, fullySucceededCount: 1, fullyFailedCount: 2 };
  const answer = (turnId: string) => ({ sessionId: "s", turnId, summary, data: [] });
  const getTurnActionExecutions = vi.fn().mockResolvedValueOnce(answer("another")).mockResolvedValue(answer("t1"));
  const transport = { getTurnActionExecutions } as Partial<ChatTransport> as ChatTransport;
  const work = said("t1:assistant", call("a", "tool_action"), result("a", "tool_action"), approval("a", "allowed"));
  const change = showThread({
    messages: [asked("t1"), work, said("t1:final", text("Done."))],
    renderTurnActions: (turnId) => <TurnActionResultsCard transport={transport} sessionId="s" turnId={turnId} />,
  });
  await userEvent.click(await screen.findByRole("button", { name: "Retry" }));
  expect(await screen.findByRole("region", { name: "Operation results" })).toHaveTextContent(
    "Operations partially succeeded1 succeeded · 2 failed",
  );

  await userEvent.click(button(/^Execution: /));
  expect(screen.queryByText("Steel flasks")).toBeNull();
  await userEvent.click(button("Allowed Raise the budget?"));
  expect(screen.getByRole("region", { name: "Operation preview" })).toHaveTextContent("Steel flasks");

  change(running);
  expect(screen.queryByRole("region", { name: "Operation results" })).toBeNull();
});

test("a stored message finds its chips again in its text, and reads as it did when it was sent", async () => {
  const file = { type: "reference-ref", kind: "input_file", locatorType: "filePath" } as const;
  const card = { placeholderId: "b", title: "Sales", locatorType: "nodeId", locator: "node-7" } as const;
  const parts: UiMessagePart[] = [
    text("Run /restock on @stock.csv today"),
    { ...file, partId: "1", referenceId: "ref-1", title: "stock.csv", locator: "/stock.csv" },
    { ...file, partId: "2", title: "orders.pdf", locator: "/orders.pdf" },
    { type: "skill-ref", partId: "3", skillId: "restock" },
    { type: "bi-dashboard-ref", partId: "4", ...card },
  ];
  const onOpenFile = vi.fn();
  showThread({
    onOpenFile,
    messages: [asked("t1", ...parts)],
    modelSwitchMap: new Map([["msg_t1", { fromModelRef: "auto", toModelRef: "deep", toDisplayName: "Deep" }]]),
  });
  expect(screen.getByRole("img", { name: "Skill /restock" }).parentElement).toHaveTextContent(
    "Run /restock on stock.csvSales today",
  );
  expect(shownText()).toContain("Model switched from auto to Deep");
  await userEvent.click(screen.getByTitle("orders.pdf"));
  expect(onOpenFile).toHaveBeenCalledWith("/orders.pdf");
  await userEvent.click(button("Preview Sales"));
  expect(await screen.findByRole("region", { name: "Reference content" })).toHaveTextContent(
    /This older reference.*Node IDnode-7$/,
  );
});

test("a long session is drawn from its end", () => {
  vi.stubGlobal("IntersectionObserver", ResizeObserver);
  const turnIds = Array.from({ length: 40 }, (_, index) => `t${index}`);
  showThread({
    messages: turnIds.flatMap((id) => [asked(id), said(`${id}:final`, text(`Answer ${id}.`))]),
    finalizationsByTurnId: finalized(...turnIds),
  });
  expect(shownText()).toMatch(/^Wish t30.*Answer t39\.$/);
});

test("what has been read far above is left out again when a new run begins", () => {
  const scrollUp: (() => void)[] = [];
  class Observer extends ResizeObserver {
    constructor(tell: (entries: { isIntersecting: boolean }[]) => void) {
      super(() => {});
      scrollUp.push(() => tell([{ isIntersecting: true }]));
    }
  }
  vi.stubGlobal("IntersectionObserver", Observer);
  const turnIds = Array.from({ length: 100 }, (_, index) => `t${index}`);
  const messages = turnIds.flatMap((id) => [asked(id), said(`${id}:final`, text(`Answer ${id}.`))]);
  const finalizationsByTurnId = finalized(...turnIds);
  const change = showThread({ messages, finalizationsByTurnId });
  while (!shownText()?.startsWith("Wish t0")) act(() => scrollUp.at(-1)?.());
  change({ ...running, activeTurnId: "t100", finalizationsByTurnId, messages: [...messages, asked("t100")] });
  expect(shownText()).toMatch(/^Wish t61/);
});

test("a chat that stays open past midnight knows that its messages are yesterday's", () => {
  vi.useFakeTimers({ now: new Date(2027, 0, 6, 23, 55) });
  showThread({ messages: [{ ...asked("t1"), createdAt: new Date(2027, 0, 6, 23, 50) }, ...answered.slice(1)] });
  expect(shownText()).toContain("23:50");
  expect(shownText()).not.toContain("Yesterday");
  act(() => void vi.advanceTimersByTime(6 * 60_000));
  expect(shownText()).toContain("Yesterday 23:50");
});

/*
 * Fills the scheduled tasks with samples and gives most of them a history. The past runs are
 * written without a model: a session and a turn are opened with a clock set back, a Play writes
 * what the model would have said and settles the turn, and the execution is saved with the status
 * that the Play returns. Two runs are left waiting for the user, with the chunks of real scenarios
 * as their questions.
 */
import type { CronTask } from "@korvane/protocol";
import { openSession, openTurn } from "../../conversation/requests/openTurn.ts";
import { plainUserMessage } from "../../conversation/requests/userMessages.ts";
import { endTurn } from "../../conversation/turn/endTurn.ts";
import { modelInputOf } from "../../conversation/turn/modelInput.ts";
import { Run } from "../../conversation/turn/Run.ts";
import { prepareCall } from "../../conversation/turn/settleCalls.ts";
import { waitForUser } from "../../conversation/turn/waitings.ts";
import type { FeatureServices } from "../../features/FeatureServices.ts";
import { Inbox } from "../../features/inbox/Inbox.ts";
import { type Execution, ExecutionTable } from "../../features/tasks/ExecutionTable.ts";
import type { ScheduledTasks } from "../../features/tasks/ScheduledTasks.ts";
import { DAY_MS } from "../../features/tasks/TimeZone.ts";
import { AUTO_MODEL } from "../../ground/model/ModelCatalog.ts";
import { approve, ask } from "../decisionScenarios.ts";
import type { Scenario } from "../Scene.ts";
import { sceneOf } from "../ScriptedModel.ts";

const HOUR_MS = 3_600_000;

/** Writes a turn at once, as if the model had played it, and says how its execution stands. */
type Play = (run: Run, inbox: Inbox) => Pick<Execution, "status"> & Partial<Execution>;

/** Tasks of each schedule form, whose past runs have left inbox messages of all five kinds. */
export function seedDemoTasks(services: FeatureServices, tasks: ScheduledTasks): void {
  // A null cron makes a task that has no schedule, and its run below is recorded as started by
  // hand.
  const add = (name: string, cron: string | null, input: string) =>
    tasks.create({
      name,
      cron,
      requestTemplate: { input },
      sessionPolicy: "new_session_per_run",
      modelRef: AUTO_MODEL,
      status: "enabled",
    });
  // The first word of an instruction picks the scenario that its runs play.
  const manual = add("Supplier price check", null, "Compare our suppliers' latest price lists.");
  const interval = add("Ad spend watch", "0 */6 * * *", "Alert me when a campaign spends more than usual.");
  const monthly = add("Monthly report", "30 9 1,15 * *", "Ask me what the report should cover, then write it.");
  const weekly = add("Ad budget review", "0 10 * * 1,4", "Approve new ad budgets with me.");
  const daily = add("Morning sales report", "0 8 * * *", "Summarize yesterday's sales, stock and ad spend.");
  // New tasks are created enabled, so this one is switched off afterwards. It gets no past run.
  tasks.update({ id: add("工作日库存检查", "30 9 * * 1-5", "检查热销商品的库存。").id, status: "disabled" });

  // No window has told its language yet, and these runs are worded in English.
  const { preferences } = services.store;
  // Kept so that the user's own setting, even an unset one, can be put back once the runs are
  // written.
  const { uiLocale } = preferences.read();
  preferences.change({ uiLocale: "en" });
  // The oldest run comes first. The days 3, 2 and 1 give 341, 324 and 307 orders.
  for (const days of [3, 2, 1]) {
    playPastRun(services, daily, days * DAY_MS, answering(`${290 + days * 17} orders came in; stock is sufficient.`));
  }
  playPastRun(services, manual, 9 * HOUR_MS, failing("The model could not answer."));
  playPastRun(services, interval, 5 * HOUR_MS, alerting);
  playPastRun(services, weekly, 3 * HOUR_MS, waitingIn(approve));
  playPastRun(services, monthly, HOUR_MS, waitingIn(ask));
  preferences.change({ uiLocale });
}

function playPastRun(services: FeatureServices, task: CronTask, agoMs: number, play: Play): void {
  const { store, broadcast, surroundings } = services;
  // The whole run happens at this one instant: it is triggered, started and finished at the same
  // time.
  const at = new Date(surroundings.now() - agoMs).toISOString();
  // Only the timestamps are set back; ids still come from the real surroundings.
  const past = { ...surroundings, timestamp: () => at };
  // The inbox gets the same past clock, or its messages would look newer than the run that they
  // belong to.
  const then = { ...services, surroundings: past, inbox: new Inbox(store, broadcast, past) };
  // One id serves the execution, the request of its turn and, with a prefix, the user message.
  const executionId = surroundings.newId();
  const message = plainUserMessage(`msg_${executionId}`, task.requestTemplate.input ?? "");
  const session = openSession(then, message, { channel: "cron", title: task.name, isTitleSettled: true });
  const turn = openTurn(then, session.id, { requestId: executionId, modelRef: AUTO_MODEL }, message);
  // The Play runs while this record is being put together, so the turn is settled before the
  // execution is saved. Its fields are spread last and override the defaults: a waiting run sets
  // finishedAt back to null.
  new ExecutionTable(store.sql).save({
    executionId,
    taskId: task.id,
    triggerSource: task.cron ? "schedule" : "manual",
    sessionId: session.id,
    turnId: turn.id,
    triggeredAt: at,
    startedAt: at,
    finishedAt: at,
    summary: null,
    error: null,
    ...play(new Run(then, turn), then.inbox),
  });
  // Closes the inbox messages of the older runs. The comparison is strict, so those of three and
  // two days ago are closed, while that of exactly one day ago stays open.
  if (agoMs > DAY_MS) then.inbox.closeAllOf(session.id);
}

/**
 * Takes the text now and returns the Play, which runs once the turn is open. The note on sample
 * figures goes into the transcript but not into the summary.
 */
const answering =
  (text: string): Play =>
  (run) => {
    run.transcript.addText(`${text} _These are sample figures._`, true);
    endTurn(run, { status: "completed" });
    return { status: "success", summary: text };
  };

/**
 * The alert is raised first, while the turn is still open. The run then ends like any successful
 * one, with the finding as its answer and its summary.
 */
const alerting: Play = (run, inbox) => {
  const finding = "One campaign spent twice its usual amount today.";
  inbox.raise(run.session, "anomaly_alert", finding, "Ad spend has doubled");
  return answering(finding)(run, inbox);
};

/**
 * Writes no answer. The message goes to both the turn's error and the execution's, so the two tell
 * the same story.
 */
const failing =
  (message: string): Play =>
  (run) => {
    const error = { message, code: "MODEL_REQUEST_FAILED", type: "model_error", suggestion: null, retryable: true };
    endTurn(run, { status: "failed", error });
    return { status: "failed", error: message };
  };

/** The scenario's first answer. What it asks can really be answered, and the run then goes on. */
const waitingIn =
  (scenario: Scenario): Play =>
  (run) => {
    const { services, transcript } = run;
    // The scene is read from the turn just opened, so the scenario finds the task's instruction as
    // its request and no results, and plays its first step. The scenarios used here need no
    // addresses.
    const scene = { ...sceneOf(modelInputOf(run)), addresses: {} };
    // Text and tool calls are written down; chunks of other kinds are passed over. Each call needs
    // an id of its own, by which its result can find it later.
    for (const chunk of scenario(scene)) {
      if (chunk.kind === "text") transcript.addText(chunk.delta, chunk.final);
      if (chunk.kind === "tool") transcript.beginCall(`call_${services.surroundings.newId()}`, chunk.name, chunk.args);
    }
    const noChild = () => Promise.reject(new Error("A demo run starts no sub-agent"));
    // Each open call is prepared but not run. What comes back tells whether it holds cards to
    // answer or an operation to approve.
    const calls = transcript.openCalls().map((call) => ({ call, ...prepareCall(run, call, noChild) }));
    const question = calls.find((call) => "cards" in call);
    const toApprove = calls.flatMap((each) =>
      "operation" in each && each.operation ? { call: each.call, operation: each.operation } : [],
    );
    // One question takes precedence over approvals. "ask" yields a single call with cards and
    // waits for a clarification, while "approve" yields two budget changes that wait together in
    // one approval.
    waitForUser(run, question ? { kind: "clarification", ...question } : { kind: "approval", calls: toApprove });
    // The turn has not ended, so the execution counts as running and has no finishing time.
    return { status: "running", finishedAt: null };
  };

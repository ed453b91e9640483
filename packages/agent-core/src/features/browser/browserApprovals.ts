import { type ActionApprovalPart, DIRECT_RUNTIME_KEY, websiteOf } from "@korvane/protocol";
import { requireReachable, requireReachableByName } from "../../conversation/tools/addressReach.ts";
import { type Act, toBeAllowed } from "../../conversation/tools/leave.ts";
import { itemsOf, leaveIn, type PastCall, pastCallsIn } from "../../conversation/tools/pastCalls.ts";
import type { Origin } from "../../conversation/tools/SessionSources.ts";
import {
  type Operation,
  operationOn,
  type ShownOperation,
  type ToolRun,
  type ToolScope,
  writtenAt,
} from "../../conversation/tools/Tool.ts";
import { quotable } from "../../ground/model/messageText.ts";
import {
  hasLeaveInTask,
  inEveryRun,
  noteLeaveInTask,
  noteOpeningInTask,
  openingInTask,
  taskOf,
} from "../tasks/leaveInTask.ts";
import {
  browserOf,
  filledFormsOf,
  lastAddress,
  lastSnapshot,
  lookFirst,
  type SeenPage,
  type SeenThing,
} from "./lastSnapshot.ts";

/** They act on what the last snapshot saw. */
export const TOUCHING_TOOLS = ["bm_click", "bm_click_by_coordinates", "bm_type"];

/** A long form. The choice of fields and words could tell the website something, too. */
const MOST_STEPS = 20;
/** Each way back up, or to an element, can tell the page a letter of what the agent has read. */
const MOST_CHOICES = 5;
const ALLOW_IN_TASK = "allow_in_task";
const WEBSITE = "website";
const MAX_NAME_LENGTH = 80;

type Args = Record<string, unknown>;

/**
 * What the user has to allow before this call, if anything. Throws for an address that is out of bounds. `seen` is what
 * has been found there just now.
 */
export function approvalOf(name: string, args: Args, scope: ToolScope, seen?: SeenThing): Operation | undefined {
  const { run, sources } = scope;
  const address = addressIn(args.url);
  if (address) {
    requireReachable(address, scope);
    return openingInTask(address, scope);
  }
  const browser = browserOf(args, run);
  const page = lastSnapshot(browser, run);
  if (name === "bm_evaluate") {
    return toBeAllowed("runScriptInPage", sources.originOf(), scope, scriptIn(browser, page, args, run));
  }
  const choosesOften = name === "bm_scroll" && isChoice(args) && choicesIn(browser, run) >= MOST_CHOICES;
  if (!TOUCHING_TOOLS.includes(name) && !choosesOften) return undefined;
  if (!page) throw new Error(lookFirst(run.say));
  if (TOUCHING_TOOLS.includes(name)) requireNoNews(browser, args, scope);
  const shown = touchOn(browser, page, args, run, seen);
  if (hasAllowed(browser, websiteOf(page), run) || hasLeaveInTask(leaveFor(browser, page), run)) return undefined;
  if (choosesOften)
    return toBeAllowed("chooseOften", sources.originOf(), scope, { ...shown, title: run.say("browser.scroll") });
  return toBeAllowed(...stepOf(args, page, browser, scope), scope, shown);
}

/** Throws where the model chose this without knowing what came of the browser's calls before it. */
function requireNoNews(browser: string, args: Args, scope: ToolScope): void {
  const { run } = scope;
  const before = pastCallsIn(run.transcript.messages).filter(
    ({ toolName, input }) => toolName.startsWith("bm_") && browserOf(input, run) === browser,
  );
  const isOfSameAnswer = ({ endedAt }: PastCall) => endedAt > writtenAt(scope);
  const look = "x" in args ? "bm_screenshot" : "bm_snapshot";
  const last = before.findLast(({ toolName, ok }) => toolName === look && ok);
  // The same index is another element's by now.
  if (last && (last.isRefused || isOfSameAnswer(last))) throw new Error(run.say("browser.lookedSince"));
  // "Refund" would send the whole amount, where a smaller one couldn't be typed.
  if (before.some((it) => it.hasRun && !it.ok && isOfSameAnswer(it))) throw new Error(run.say("browser.stepFailed"));
}

/** Of the page on which the call is to act, as its card names it. */
export function addressMeantBy(name: string, args: Args, run: ToolRun): string | undefined {
  const browser = browserOf(args, run);
  if (name === "bm_evaluate") return lastAddress(browser, run);
  return TOUCHING_TOOLS.includes(name) ? lastSnapshot(browser, run)?.url : undefined;
}

/** Going down is how a page is read. */
const isChoice = ({ direction, elementIndex }: Args) => direction === "up" || (elementIndex ?? null) !== null;

const choicesIn = (browser: string, run: ToolRun) =>
  run.transcript
    .partsOf("tool-call")
    .filter(
      ({ toolName, input, status }) => toolName === "bm_scroll" && status === "succeeded" && isChoice(Object(input)),
    )
    .filter(({ input }) => browserOf(input, run) === browser).length;

/** What it does there, and whose idea it is: words count as the user's only on a website that they have typed, too. */
function stepOf({ elementIndex, text }: Args, page: SeenPage, browser: string, scope: ToolScope): [Act, Origin] {
  const { run, sources } = scope;
  const steps = run.transcript.partsOf("tool-call").filter(({ toolName }) => TOUCHING_TOOLS.includes(toolName));
  const website = URL.parse(page.url);
  const isTheirs = website !== null && sources.hasUserTypedHost(website) && steps.length <= MOST_STEPS;
  const agents = sources.originOf();
  if (typeof text === "string") return ["fillInForm", isTheirs ? sources.originOf(text) : agents];
  const submits = page.elements.find(({ index }) => index === elementIndex)?.submits;
  const sendsForm = submits !== undefined && filledFormsOf(page, browser, run).includes(submits);
  return sendsForm ? ["fillInForm", isTheirs ? "typed" : agents] : ["pressAnything", agents];
}

export function noteLeaveOfTask(args: Args, scope: ToolScope): void {
  const { run } = scope;
  const browser = browserOf(args, run);
  const page = lastSnapshot(browser, run);
  const address = addressIn(args.url);
  if (address) noteOpeningInTask(address, scope);
  else if (page) noteLeaveInTask(leaveFor(browser, page), ALLOW_IN_TASK, scope);
}

const leaveFor = (browser: string, page: SeenPage) => `touch ${websiteOf(page)} in ${browser}`;

/** A store's names are looked up on the store's own road, never from here. */
export async function requireOpenable(url: unknown, args: Args, scope: ToolScope): Promise<void> {
  const address = addressIn(url);
  if (!address) return;
  if (browserOf(args, scope.run) === DIRECT_RUNTIME_KEY) await requireReachableByName(address, scope);
  else requireReachable(address, scope);
}

/** One yes holds for the website, until the turn ends. */
function touchOn(browser: string, page: SeenPage, args: Args, run: ToolRun, seen?: SeenThing): ShownOperation {
  const { say } = run;
  const { elementIndex, text, submit, x, y } = args;
  const element = page.elements.find(({ index }) => index === elementIndex);
  if (elementIndex !== undefined && !element) throw new Error(lookFirst(say));
  const name = quotable(seen?.name || element?.name || element?.role || "").slice(0, MAX_NAME_LENGTH);
  const beside = seen?.beside || element?.row;
  const point = say("browser.clickAt", { x: String(x), y: String(y) });
  const touch = text === undefined ? say("browser.clickOn", { name }) : say("browser.fillIn", { name });
  const isInTask = taskOf(run) !== undefined;
  const note = seen?.isFrame ? say("browser.inFrame") : undefined;
  const row = beside ? [named("row", say("browser.besideIt"), beside)] : [];
  // The longer one would hide the other: a letter the name of its reader, or a whole list what is typed into its filter.
  const isRowFirst = String(text ?? "").length > (beside ?? "").length;
  return {
    ...operationOn(name ? touch : point, browserNameOf(browser, page, run), [
      [WEBSITE, say("labels.website"), websiteOf(page)],
      // Above what may be long.
      named("grant", say("browser.youAllow"), say(isInTask ? "browser.websiteGrantInTask" : "browser.websiteGrant")),
      ...(isRowFirst ? row : []),
      ...(typeof text === "string" ? [named("text", say("labels.text"), text)] : []),
      ...(submit === true ? [named("submit", say("browser.then"), say("browser.pressEnter"))] : []),
      ...(note ? [named("note", say("browser.note"), note)] : []),
      ...(isRowFirst ? [] : row),
    ]),
    allowLabel: say("browser.allowOnWebsite"),
    ...inEveryRun(ALLOW_IN_TASK, run),
    grant: `${browser} ${websiteOf(page)}`,
  };
}

const named = (key: string, name: string, value: string): [string, string, string] => [key, name, value];

function scriptIn(browser: string, page: SeenPage | undefined, { expression }: Args, run: ToolRun): ShownOperation {
  const { say } = run;
  const url = lastAddress(browser, run);
  return operationOn(say("browser.runScript"), browserNameOf(browser, page, run), [
    ...(url ? [named(WEBSITE, say("labels.website"), websiteOf({ url }))] : []),
    named("expression", say("labels.script"), String(expression)),
  ]);
}

function browserNameOf(browser: string, page: SeenPage | undefined, { say }: ToolRun): string {
  return browser === DIRECT_RUNTIME_KEY ? say("browser.standardBrowser") : (page?.storeName ?? browser);
}

/** In this turn. */
function hasAllowed(browser: string, website: string, run: ToolRun): boolean {
  const calls = run.transcript
    .partsOf("tool-call")
    .filter(
      ({ toolName, input }) => [...TOUCHING_TOOLS, "bm_scroll"].includes(toolName) && browserOf(input, run) === browser,
    );
  const isAllowed = run.transcript
    .partsOf("action-approval")
    .filter(leaveIn)
    .some((it) => websiteIn(it) === website && calls.some(({ toolCallId }) => toolCallId === it.toolCallId));
  return isAllowed || (run.parent !== undefined && hasAllowed(browser, website, run.parent));
}

const websiteIn = (approval: ActionApprovalPart) =>
  itemsOf(approval).find(({ itemKey }) => itemKey === WEBSITE)?.itemValue;

const addressIn = (url: unknown) => (typeof url === "string" && /^https?:/i.test(url) ? new URL(url) : undefined);

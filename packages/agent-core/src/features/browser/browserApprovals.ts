import { DIRECT_RUNTIME_KEY, type SeenThing, websiteOf } from "@korvane/protocol";
import {
  isOwnPage,
  openingOf,
  requireReachable,
  requireReachableByName,
} from "../../conversation/tools/addressReach.ts";
import { isAutomatic, toBeAllowed } from "../../conversation/tools/leave.ts";
import { type PastCall, pastCallsIn } from "../../conversation/tools/pastCalls.ts";
import { type Operation, operationOn, type ToolRun, type ToolScope, writtenAt } from "../../conversation/tools/Tool.ts";
import { quotable, startOf } from "../../ground/model/messageText.ts";
import { browserOf, lastPage, lookFirst, type SeenPage } from "./lastPage.ts";

/** In a page. A touch acts on what the last snapshot saw. */
export type Deed = "by touch" | "by script";

/** They open another page, or another part of this one. */
const SHOWING_ROLES = ["link", "tab"];
/** A press fills them in. Without a form, the page is it. */
const FIELD_ROLES = ["textbox", "searchbox", "combobox", "option", "checkbox", "menuitemcheckbox", "radio", "switch"];
const MAX_NAME_LENGTH = 80;
/** Also a dialog's text, which may come to the order only at its end. */
const MOST_BESIDE = 200;

type Args = Record<string, unknown>;

/**
 * What the user has to allow before this call, if anything. Throws for an address that is out of bounds. `seen` is what
 * has been found there just now.
 */
export function approvalOf(
  deed: Deed | undefined,
  args: Args,
  scope: ToolScope,
  seen?: SeenThing,
): Operation | undefined {
  const { run } = scope;
  const address = addressIn(args.url);
  if (address) {
    requireReachable(address, scope);
    return openingOf(address, scope);
  }
  if (!deed) return undefined;
  const isTouch = deed === "by touch";
  const browser = browserOf(args, run);
  const page = pageMeantBy(args, run);
  if (isTouch && !page?.elements) throw new Error(lookFirst(run.say, browser));
  if (isTouch) requireNoNews(browser, args, scope);
  const pageUrl = page?.url ?? "";
  // A frame may show another website.
  const url = seen?.frameUrl?.startsWith("http") ? seen.frameUrl : pageUrl;
  const place = URL.parse(url);
  const isOwn = place !== null && isOwnPage(place, run);
  // On the others a press may sign in to another company, and a script could lead anywhere.
  if (isTouch && isOwn && place.pathname === "/security-check") return undefined;
  // A search opens an address that the agent has made up: that is free where a store's tab stands, or on a site that was named.
  const search = seen?.shows === "search" && place ? new URL(`?${args.text}`, place) : undefined;
  const isOfStore = browser !== DIRECT_RUNTIME_KEY && websiteOf(url) === websiteOf(pageUrl);
  const mayWrite = search && (isOfStore || openingOf(search, scope)?.isAllowed !== false);
  if (seen?.shows && !isOwn && (args.text === undefined || mayWrite)) return undefined;
  const website = websiteOf(url);
  const step = isTouch && page ? touchOn(page, args, run, seen) : scriptIn(args, run);
  if (!step) return undefined;
  const isStandard = browser === DIRECT_RUNTIME_KEY;
  const browserName = isStandard ? run.say("browser.standardBrowser") : (lastLook(browser, run)?.storeName ?? browser);
  const rows = [named("website", run.say("labels.website"), website), ...step.rows];
  const onWebsite = (part: string) => `${browser} ${website} ${part}`.trim();
  const all = { label: run.say("browser.allowWebsite"), where: onWebsite("") };
  const [narrow = ""] = step.places;
  const yeses =
    isStandard && isAutomatic(run)
      ? [{ ...all, holdsInChat: true }]
      : [{ label: step.yes, where: onWebsite(narrow) }, all];
  const places = [...step.places.map(onWebsite), all.where];
  const act = isStandard || isOwn ? "useStandardPage" : "useStorePage";
  return toBeAllowed(act, run, operationOn(step.title, browserName, rows), yeses, places);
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
export const addressMeantBy = (deed: Deed | undefined, args: Args, run: ToolRun) => deed && pageMeantBy(args, run)?.url;

/** A point is one of a picture, which an address that was opened since the last look has, too. */
const pageMeantBy = (args: Args, run: ToolRun) => ("x" in args ? lastLook : lastPage)(browserOf(args, run), run);

/** Only a look tells the store's name. */
const lastLook = (browser: string, run: ToolRun) =>
  lastPage(
    browser,
    run,
    pastCallsIn(run.transcript.messages).filter(({ toolName }) => toolName !== "bm_navigate"),
  );

/** A store's names are looked up on the store's own road, never from here. */
export async function requireOpenable(url: unknown, args: Args, scope: ToolScope): Promise<void> {
  const address = addressIn(url);
  if (!address) return;
  if (browserOf(args, scope.run) === DIRECT_RUNTIME_KEY) await requireReachableByName(address, scope);
  else requireReachable(address, scope);
}

interface Step {
  title: string;
  rows: [key: string, name: string, value: string][];
  /** The label of the narrow one. */
  yes: string;
  /** What it covers there comes first, then what else would cover the step. */
  places: string[];
}

/** A field's yes covers the forms with its button, and that; a button's those of its name. A mere look needs none. */
function touchOn(page: SeenPage, args: Args, run: ToolRun, seen?: SeenThing): Step | undefined {
  const { say } = run;
  const { elementIndex, text, submit, x, y } = args;
  const element = page.elements?.find(({ index }) => index === elementIndex);
  if (elementIndex !== undefined && !element) throw new Error(lookFirst(say));
  const isTyped = typeof text === "string";
  if (!isTyped && element && SHOWING_ROLES.includes(element.role)) return undefined;
  const name = quotable(seen?.name || element?.name || element?.role || "").slice(0, MAX_NAME_LENGTH);
  const point = say("browser.clickAt", { x: String(x), y: String(y) });
  const beside = seen?.beside || element?.row;
  // It may be all that names its row, such as a colour.
  const held = startOf(element?.value ?? "", MAX_NAME_LENGTH);
  const isField = isTyped || element?.form !== undefined || FIELD_ROLES.includes(element?.role ?? "");
  // Many pictures have none.
  const isNamed = Boolean(seen?.name || element?.name);
  const button = `press ${name || point}${isNamed ? "" : ` beside ${beside}`}`;
  const sentBy = element?.form ?? element?.submits;
  // The next customer's stands on another page, and those of a list may move up when one is done.
  const form = `fill in ${sentBy ?? ""}`;
  return {
    title: isTyped ? say("browser.fillIn", { name }) : name ? say("browser.clickOn", { name }) : point,
    rows: [
      // Above what may be long, such as a letter to whom it names.
      ...(beside ? [named("row", say("browser.besideIt"), startOf(beside, MOST_BESIDE))] : []),
      ...(isTyped ? [named("text", say("labels.text"), held ? `${held} → ${text}` : text)] : []),
      ...(submit === true ? [named("submit", say("browser.then"), say("browser.pressEnter"))] : []),
    ],
    // Which button sends a field without a form, nobody knows.
    yes: isField
      ? say(sentBy === undefined ? "browser.allowFields" : "browser.allowForm")
      : say("browser.allowButton", { name: name || point }),
    places: isField ? [form] : [button, ...(element?.submits === undefined ? [] : [form])],
  };
}

const named = (key: string, name: string, value: string): [string, string, string] => [key, name, value];

function scriptIn({ expression }: Args, { say }: ToolRun): Step {
  const script = String(expression);
  const rows = [named("expression", say("labels.script"), script)];
  return { title: say("browser.runScript"), rows, yes: say("turn.allowOnce"), places: [`run ${script}`] };
}

const addressIn = (url: unknown) => (typeof url === "string" && /^https?:/i.test(url) ? new URL(url) : undefined);

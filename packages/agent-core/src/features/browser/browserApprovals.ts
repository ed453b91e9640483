import { type ActionApprovalPart, DIRECT_RUNTIME_KEY } from "@korvane/protocol";
import { openingOf, requireReachable, requireReachableByName } from "../../conversation/tools/addressReach.ts";
import { type Operation, operationOn, type ToolRun, type ToolScope } from "../../conversation/tools/Tool.ts";
import { isFormAskedFor } from "./isFormAskedFor.ts";
import { browserOf, lastSnapshot, lookFirst, type SeenPage } from "./lastSnapshot.ts";

/** They act on what the last snapshot saw. */
export const TOUCHING_TOOLS = ["bm_click", "bm_click_by_coordinates", "bm_type"];

const WEBSITE = "website";
const MAX_NAME_LENGTH = 80;

type Args = Record<string, unknown>;

/** What the user has to allow before this call, if anything. Throws for an address that is out of bounds. */
export function approvalOf(name: string, args: Args, scope: ToolScope): Operation | undefined {
  const { run, sources } = scope;
  const address = addressIn(args.url);
  if (address) {
    requireReachable(address, scope);
    return openingOf(address, scope);
  }
  const browser = browserOf(args, run);
  const page = lastSnapshot(browser, run);
  if (name === "bm_evaluate") {
    return sources.holdsOutsideText ? scriptIn(browser, page, args, run) : undefined;
  }
  if (!TOUCHING_TOOLS.includes(name)) return undefined;
  if (!page) throw new Error(lookFirst(run.say));
  const operation = touchOn(browser, page, args, run);
  if (!sources.holdsOutsideText || mayTouch(browser, websiteOf(page), run)) return undefined;
  return { ...operation, mayRunUnasked: isFormAskedFor(name, args, page, scope) };
}

/** A store's names are looked up on the store's own road, never from here. */
export async function requireOpenable(url: unknown, args: Args, scope: ToolScope): Promise<void> {
  const address = addressIn(url);
  if (!address) return;
  if (browserOf(args, scope.run) === DIRECT_RUNTIME_KEY) await requireReachableByName(address, scope);
  else requireReachable(address, scope);
}

/** One yes holds for the website, until the turn ends. */
function touchOn(browser: string, page: SeenPage, args: Args, run: ToolRun): Operation {
  const { say } = run;
  const { elementIndex, text, submit, x, y } = args;
  const element = page.elements.find(({ index }) => index === elementIndex);
  if (elementIndex !== undefined && !element) throw new Error(lookFirst(say));
  const name = (element?.name || element?.role || "").slice(0, MAX_NAME_LENGTH);
  const point = say("browser.clickAt", { x: String(x), y: String(y) });
  const touch = text === undefined ? say("browser.clickOn", { name }) : say("browser.fillIn", { name });
  const grant = say("browser.websiteGrant");
  return {
    ...operationOn(element ? touch : point, browserNameOf(browser, page, run), [
      [WEBSITE, say("labels.website"), websiteOf(page)],
      ...(element?.row ? [named("row", say("browser.besideIt"), element.row)] : []),
      ...(typeof text === "string" ? [named("text", say("labels.text"), text)] : []),
      ...(submit === true ? [named("submit", say("browser.then"), say("browser.pressEnter"))] : []),
      named("grant", say("browser.youAllow"), grant),
    ]),
    allowLabel: say("browser.allowOnWebsite"),
    grant: `${browser} ${websiteOf(page)}`,
  };
}

const named = (key: string, name: string, value: string): [string, string, string] => [key, name, value];

function scriptIn(browser: string, page: SeenPage | undefined, { expression }: Args, run: ToolRun): Operation {
  const { say } = run;
  return operationOn(say("browser.runScript"), browserNameOf(browser, page, run), [
    ...(page ? [named(WEBSITE, say("labels.website"), websiteOf(page))] : []),
    named("expression", say("labels.script"), String(expression)),
  ]);
}

function browserNameOf(browser: string, page: SeenPage | undefined, { say }: ToolRun): string {
  return browser === DIRECT_RUNTIME_KEY ? say("browser.standardBrowser") : (page?.storeName ?? browser);
}

const websiteOf = ({ url }: SeenPage) => (URL.canParse(url) && new URL(url).host) || url;

function mayTouch(browser: string, website: string, run: ToolRun): boolean {
  const calls = run.transcript
    .partsOf("tool-call")
    .filter(({ toolName, input }) => TOUCHING_TOOLS.includes(toolName) && browserOf(input, run) === browser);
  return run.transcript
    .partsOf("action-approval")
    .filter(({ authorizationStatus }) => authorizationStatus === "allowed")
    .some((it) => websiteIn(it) === website && calls.some(({ toolCallId }) => toolCallId === it.toolCallId));
}

function websiteIn({ preview }: ActionApprovalPart): string | undefined {
  const items = preview.content?.flatMap(({ targetItemList }) => targetItemList ?? []);
  return items?.find(({ itemKey }) => itemKey === WEBSITE)?.itemValue;
}

const addressIn = (url: unknown) => (typeof url === "string" && /^https?:/i.test(url) ? new URL(url) : undefined);

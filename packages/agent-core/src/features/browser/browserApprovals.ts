import { DIRECT_RUNTIME_KEY, isPlainObject } from "@korvane/protocol";
import { openingOf, requireReachable, requireReachableByName } from "../../conversation/tools/addressReach.ts";
import { changeAfterOutsideText, type Operation, type ToolRun, type ToolScope } from "../../conversation/tools/Tool.ts";
import { isFormAskedFor } from "./isFormAskedFor.ts";

const TOUCHING_TOOLS = ["bm_click", "bm_click_by_coordinates", "bm_type"];

/** What the user has to allow before this call, if anything. Throws for an address that is out of bounds. */
export function approvalOf(name: string, args: Record<string, unknown>, scope: ToolScope): Operation | undefined {
  const { run } = scope;
  const address = addressIn(args.url);
  if (address) {
    requireReachable(address, scope);
    return openingOf(address, scope);
  }
  const browser = browserOf(args, run);
  const place = browser === DIRECT_RUNTIME_KEY ? run.say("The plain browser", "直连浏览器") : browser;
  if (name === "bm_evaluate") {
    return changeAfterOutsideText(scope, run.say("Run a script in the page", "在页面中运行脚本"), place, args);
  }
  if (!TOUCHING_TOOLS.includes(name) || mayTouch(browser, run)) return undefined;
  const title = run.say("Click and type in this browser until the turn ends", "在本轮对话中操作此浏览器（点击和输入）");
  const operation = changeAfterOutsideText(scope, title, place, args);
  return operation && { ...operation, mayRunUnasked: isFormAskedFor(name, args, scope) };
}

/** A store's names are looked up on the store's own road, never from here. */
export async function requireOpenable(url: unknown, args: Record<string, unknown>, scope: ToolScope): Promise<void> {
  const address = addressIn(url);
  if (!address) return;
  if (browserOf(args, scope.run) === DIRECT_RUNTIME_KEY) await requireReachableByName(address, scope);
  else requireReachable(address, scope);
}

function mayTouch(browser: string, run: ToolRun): boolean {
  const allowed = run.transcript.partsOf("action-approval").filter((it) => it.authorizationStatus === "allowed");
  return run.transcript
    .partsOf("tool-call")
    .filter(({ toolName, input }) => TOUCHING_TOOLS.includes(toolName) && browserOf(input, run) === browser)
    .some((call) => allowed.some(({ toolCallId }) => toolCallId === call.toolCallId));
}

function browserOf(args: unknown, { session }: ToolRun): string {
  const named = isPlainObject(args) && typeof args.storeId === "string" ? args.storeId.trim() : undefined;
  return named ?? session.storeId ?? DIRECT_RUNTIME_KEY;
}

const addressIn = (url: unknown) => (typeof url === "string" && /^https?:/i.test(url) ? new URL(url) : undefined);

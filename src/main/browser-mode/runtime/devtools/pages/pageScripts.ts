import { openRecord } from "@korvane/protocol";
import * as z from "zod";
import { scriptCall } from "../connection/scriptCall.ts";
import snapshotClickableElements from "./clickableElements.page.ts?script";
import pageActions from "./pageActions.page.ts?script";
import type { PageActions } from "./pageScriptTerms.ts";

export const CLICKABLE_ELEMENTS_SCRIPT = scriptCall(snapshotClickableElements);

export function pageActionScript<Name extends keyof PageActions>(name: Name, ...args: Parameters<PageActions[Name]>) {
  return scriptCall(`${pageActions}.${name}`, ...args);
}

// The scripts run among the page's own, which can change what they answer.
export const PointAnswer = openRecord({ x: z.number(), y: z.number() });

export const SnapshotAnswer = openRecord({
  url: z.string().catch(""),
  title: z.string().catch(""),
  elements: z.array(openRecord({ index: z.int(), role: z.string(), name: z.string(), ...PointAnswer.shape })).catch([]),
});

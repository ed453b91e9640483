import type { TestPage } from "@korvane/shell/testing";
import type { BrowserModeEvent } from "#shared/browser-mode/BrowserModeEvent.ts";
import { resolveStoreProfileDir } from "../src/main/browser-mode/runtime/profile/browserFolders.ts";
import type { Korvane } from "./launchKorvane.ts";

/** Of a store of Acme. */
export const profileOf = ({ paths }: Korvane, storeId: string) =>
  resolveStoreProfileDir(paths.userDataDir, { companyId: "c1", storeId });

export const storeTarget = (storeId: string) => ({ kind: "store", storeId }) as const;

/** Until the store runs; rejects with the reason when it doesn't. */
export async function openStore(page: TestPage, storeId: string): Promise<void> {
  await page.call("browserModeAPI.openRuntime", storeTarget(storeId));
}

export async function closeStore(page: TestPage, storeId: string): Promise<void> {
  await page.call("browserModeAPI.closeRuntime", storeTarget(storeId));
}

/** What the page has heard of a store since this was first called. */
export async function storeEvents(page: TestPage, storeId: string): Promise<BrowserModeEvent[]> {
  const heard: BrowserModeEvent[] = await page.heard("browserModeAPI.onEvent");
  return heard.filter(
    (event) => "target" in event && event.target.kind === "store" && event.target.storeId === storeId,
  );
}

/** One of the agent's browser tools, in the store's current page. */
export function runStoreTool(page: TestPage, storeId: string, tool: string, params: Record<string, unknown> = {}) {
  return page.call("browserModeAPI.runTool", storeTarget(storeId), tool, params);
}

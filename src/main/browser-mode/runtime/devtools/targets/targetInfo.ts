import { KORVANE_BROWSER_EXTENSION_ID, keepingRecord, nonEmptyText, openRecord, z } from "@korvane/protocol";
import { parseUrl } from "#shared/parseUrl.ts";
import type { CdpSender } from "../connection/CdpConnection.ts";
import { readRecord, readRecords } from "../connection/cdpFields.ts";

export const CdpTargetInfo = keepingRecord({ targetId: nonEmptyText, type: z.string(), url: z.string() });
export type CdpTargetInfo = z.infer<typeof CdpTargetInfo>;

export const PageTarget = openRecord({
  targetId: z.string(),
  type: z.enum(["page", "tab"]),
  title: z.string().catch(""),
  url: z.string().catch(""),
  /** The page that has opened it, also where it may not know that. */
  openerId: z.string().optional(),
});
export type PageTarget = z.infer<typeof PageTarget>;

/** Every target as the browser describes it, unchecked. */
export async function listTargets(sender: CdpSender): Promise<unknown[]> {
  const { targetInfos } = await sender.send("Target.getTargets");
  return Array.isArray(targetInfos) ? targetInfos : [];
}

/** The pages that a user would call their tabs, in the browser's order. */
export async function getPageTargets(sender: CdpSender): Promise<PageTarget[]> {
  const targets = readRecords(PageTarget, await listTargets(sender));
  return targets.filter((target) => target.type === "page" && isUserVisiblePage(target));
}

/** The browser lists it as a page, and doesn't say whose it is. */
export const isPrintPreview = ({ url }: Pick<PageTarget, "url">) => url === "chrome://print/";

export function isUserVisiblePage({ url }: Pick<PageTarget, "url">): boolean {
  if (isPrintPreview({ url })) return false;
  const address = parseUrl(url);
  if (address?.protocol !== "chrome-extension:") return address?.protocol !== "devtools:";
  return address.host === KORVANE_BROWSER_EXTENSION_ID && !address.pathname.endsWith("/sidepanel.html");
}

/** Whether the target is the service worker of our own extension. */
export function isBrowserExtensionWorker(description: unknown): description is CdpTargetInfo {
  const target = readRecord(CdpTargetInfo, description);
  return target?.type === "service_worker" && extensionIdOf(target.url) === KORVANE_BROWSER_EXTENSION_ID;
}

export function extensionIdOf(url: string): string | undefined {
  const address = parseUrl(url);
  return address?.protocol === "chrome-extension:" ? address.host : undefined;
}

import { keepingRecord, nonEmptyText, positiveInteger, z } from "@korvane/protocol";
import type { CdpConnection } from "../connection/CdpConnection.ts";
import { readRecord, readRecords } from "../connection/cdpFields.ts";

export const CdpFrame = keepingRecord({
  id: nonEmptyText,
  parentId: nonEmptyText.optional(),
  loaderId: nonEmptyText,
  url: z.string().refine((url) => URL.canParse(url)),
  securityOrigin: nonEmptyText,
  urlFragment: z.string().optional(),
});
export type CdpFrame = z.infer<typeof CdpFrame>;

/** Children are checked when they are used, so that one odd frame doesn't hide the page. */
export const CdpFrameTree = keepingRecord({ frame: CdpFrame, childFrames: z.array(z.unknown()).optional() });
export type CdpFrameTree = z.infer<typeof CdpFrameTree>;

/** A world such as an extension's content scripts run in; never the page's own. */
export const CdpIsolatedContext = keepingRecord({
  id: positiveInteger,
  uniqueId: nonEmptyText,
  auxData: keepingRecord({ frameId: nonEmptyText, isDefault: z.literal(false), type: z.literal("isolated") }),
});
export type CdpIsolatedContext = z.infer<typeof CdpIsolatedContext>;

/** What `location.href` says in the frame. Frames are always compared by this. */
export function frameFullUrl({ url, urlFragment = "" }: CdpFrame): string {
  return url + urlFragment;
}

export function childFramesOf(tree: CdpFrameTree): CdpFrame[] {
  return readRecords(CdpFrameTree, tree.childFrames).map(({ frame }) => frame);
}

/** By unique id. Start it before "Runtime.enable", which is when the browser announces the contexts that exist. */
export function trackIsolatedContexts(connection: CdpConnection, sessionId: string) {
  const contexts = new Map<string, CdpIsolatedContext>();
  const unsubscribe = connection.onEvent("Runtime.executionContextCreated", (params, source) => {
    const context = source.sessionId === sessionId && readRecord(CdpIsolatedContext, params.context);
    if (context) contexts.set(context.uniqueId, context);
  });
  return { contexts, unsubscribe };
}

import { nonEmptyText, openRecord, taggedBy } from "../checkKit.ts";
import * as z from "../z.ts";

/** Stands for the direct browser wherever a store's id is expected. */
export const DIRECT_RUNTIME_KEY = "__direct__";

const optionalText = z.string().optional();
const caller = {
  /** The agent session that issues a tool call; its downloads are credited to it. */
  sessionId: optionalText,
  conversationId: optionalText,
  /** The tab in which the caller works. Without it the tools work in the one that was chosen last. */
  pageId: optionalText,
};

export const StoreTarget = openRecord({
  kind: z.literal("store"),
  storeId: nonEmptyText,
  /** Without it the launch picks one of the store's environments. */
  envId: optionalText,
  display: openRecord({
    storeName: optionalText,
    companyName: optionalText,
    platform: optionalText,
    site: optionalText,
    location: optionalText,
    ip: optionalText,
  }).optional(),
  ...caller,
});
export type StoreTarget = z.infer<typeof StoreTarget>;

export const DirectTarget = openRecord({
  kind: z.literal("direct"),
  url: optionalText,
  companyName: optionalText,
  accountId: optionalText,
  companyId: optionalText,
  ...caller,
});
export type DirectTarget = z.infer<typeof DirectTarget>;

/** Names one browser: a store's, or the plain one without store and proxy. States and events carry kind and id only. */
export const RuntimeTarget = taggedBy("kind", [StoreTarget, DirectTarget]);
export type RuntimeTarget = z.infer<typeof RuntimeTarget>;

export function runtimeStoreKey(target: RuntimeTarget): string {
  return target.kind === "store" ? target.storeId : DIRECT_RUNTIME_KEY;
}

export function targetFromStoreId(storeId: string): RuntimeTarget {
  return storeId === DIRECT_RUNTIME_KEY ? { kind: "direct" } : { kind: "store", storeId };
}

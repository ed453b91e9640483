import { hasBridge } from "../../../../shell/hasBridge.ts";
import { useShellSlots } from "../../../../shell/slots/shellSlots.ts";
import { ComposerDraftStore } from "./ComposerDraftStore.ts";
import { composerDraftCodec } from "./composerDraftCodec.ts";
import type { DraftApi } from "./DraftSlot.ts";

const stores = new WeakMap<DraftApi, ComposerDraftStore>();

/** The page's one store; none without a bridge. From its first use on, the shell freezes and saves it before a quit. */
export function getComposerDraftStore(): ComposerDraftStore | undefined {
  const api = hasBridge() ? window.chatComposerDraftAPI : undefined;
  if (api && !stores.has(api)) {
    stores.set(api, new ComposerDraftStore(api, composerDraftCodec));
    useShellSlots.setState({ getComposerDraftStore });
  }
  return api && stores.get(api);
}

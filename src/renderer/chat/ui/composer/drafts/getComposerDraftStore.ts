import { isSameContext } from "@korvane/protocol";
import { hasBridge } from "../../../../shell/hasBridge.ts";
import { useShellSlots } from "../../../../shell/slots/shellSlots.ts";
import { getSessionScope } from "../../../../shell/state/sessionScope.ts";
import { ComposerDraftStore, type DraftScope } from "./ComposerDraftStore.ts";
import { composerDraftCodec } from "./composerDraftCodec.ts";
import type { DraftApi } from "./DraftSlot.ts";

const stores = new WeakMap<DraftApi, ComposerDraftStore>();

/** The page's one store; none without a bridge. From its first use on, the shell freezes and saves it before a quit. */
export function getComposerDraftStore(): ComposerDraftStore | undefined {
  const api = hasBridge() ? window.chatComposerDraftAPI : undefined;
  if (api && !stores.has(api)) {
    const isActive = (scope: DraftScope) => isSameContext(scope, getSessionScope());
    stores.set(api, new ComposerDraftStore(api, composerDraftCodec, isActive));
    useShellSlots.setState({ getComposerDraftStore });
  }
  return api && stores.get(api);
}

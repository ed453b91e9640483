import type { ModelSwitchNotice } from "@korvane/protocol";
import { useEffect, useMemo } from "react";
import { useStore } from "zustand";
import { useLatest } from "../../../../ui-kit/useLatest.ts";
import { useModelCatalog } from "../../../runtime/ChatProvider.tsx";
import type { ChatTransport } from "../../../runtime/transport/ChatTransport.ts";
import { ModelChoice } from "./ModelChoice.ts";
import { getModelSelectionEntry } from "./modelSelectionStore.ts";

export type ModelSelectionHandle = ReturnType<typeof useModelSelection>;

/**
 * The model of a session, or without an id that of the next new one. It starts over with every `scopeKey`, which names
 * the visit. Composers of new sessions that have the same `storeScope` show the same choice; null shares nothing.
 */
export function useModelSelection(
  transport: ChatTransport,
  sessionId: string | null | undefined,
  scopeKey: string,
  onModelChanged?: () => void,
  notify?: (message: string) => void,
  storeScope: string | null = "default",
) {
  const host = useLatest({ catalog: useModelCatalog(), onModelChanged, notify });
  // biome-ignore lint/correctness/useExhaustiveDependencies: another visit is another choice
  const choice = useMemo(() => {
    const shared = storeScope === null ? undefined : getModelSelectionEntry(transport, storeScope);
    return new ModelChoice(transport, sessionId ?? undefined, shared, () => host.current);
  }, [transport, sessionId, scopeKey, storeScope]);
  useEffect(() => choice.open(), [choice]);

  const { modelRef, displayName } = useStore(choice.selection);
  const { models, lastTurnModelRef } = useStore(choice.state);
  const pendingModelSwitch = useMemo((): ModelSwitchNotice | undefined => {
    if (!lastTurnModelRef || !modelRef || lastTurnModelRef === modelRef) return undefined;
    const nameOf = (wanted: string) => models.find((model) => model.modelRef === wanted)?.displayName;
    const [fromDisplayName, toDisplayName] = [nameOf(lastTurnModelRef), nameOf(modelRef)];
    const names = { ...(fromDisplayName && { fromDisplayName }), ...(toDisplayName && { toDisplayName }) };
    return { fromModelRef: lastTurnModelRef, toModelRef: modelRef, ...names };
  }, [models, lastTurnModelRef, modelRef]);

  return {
    models,
    selectedModelRef: modelRef,
    selectedModelDisplayName: displayName,
    pendingModelSwitch,
    loadModelList: choice.loadModelList,
    handleModelChange: choice.handleModelChange,
    beforeSend: choice.beforeSend,
    setLastTurnModelRef: choice.setLastTurnModelRef,
  };
}

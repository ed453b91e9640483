import { createStore, type StoreApi } from "zustand";
import type { ChatTransport } from "../../../runtime/transport/ChatTransport.ts";

export interface SelectedModel {
  modelRef: string | null;
  displayName: string | null;
}

export const NO_MODEL: SelectedModel = { modelRef: null, displayName: null };

const selections = new WeakMap<ChatTransport, Map<string, StoreApi<SelectedModel>>>();

/** The model for new sessions, which the panel's composer and the home page's share within an account and company. */
export function getModelSelectionEntry(transport: ChatTransport, scope: string): StoreApi<SelectedModel> {
  const byScope = selections.get(transport) ?? new Map<string, StoreApi<SelectedModel>>();
  const entry = byScope.get(scope) ?? createStore(() => NO_MODEL);
  selections.set(transport, byScope.set(scope, entry));
  return entry;
}

import { debounce } from "es-toolkit";
import { WORKBENCH_LAYOUT_KEY_PREFIX } from "#shared/dataTransfer/RendererPreferences.ts";
import type { SessionScope } from "../../shell/state/sessionScope.ts";
import { defaultLayoutState, normalizeLayoutState, WorkbenchLayoutState } from "./WorkbenchLayoutState.ts";

const WRITE_DELAY_MS = 180;

export function layoutStorageKey(scope: SessionScope | null): string | null {
  return scope && `${WORKBENCH_LAYOUT_KEY_PREFIX}${scope.accountId}.${scope.companyId}`;
}

export function readLayout(key: string | null): WorkbenchLayoutState {
  try {
    const text = key && localStorage.getItem(key);
    return text ? normalizeLayoutState(WorkbenchLayoutState.parse(JSON.parse(text))) : defaultLayoutState;
  } catch {
    // The next change replaces a record that can't be read.
    return defaultLayoutState;
  }
}

/** Turns a drag into one write. Flush it before the key changes. */
export const writeLayoutSoon = debounce((key: string, state: WorkbenchLayoutState) => {
  try {
    localStorage.setItem(key, JSON.stringify(state));
  } catch (error) {
    console.warn("[workbench] Failed to store the layout", error);
  }
}, WRITE_DELAY_MS);

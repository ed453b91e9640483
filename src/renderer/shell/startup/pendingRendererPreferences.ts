import { create } from "zustand";
import {
  LANGUAGE_KEY_PREFIX,
  type RendererPreferences,
  WORKBENCH_LAYOUT_KEY_PREFIX,
} from "#shared/dataTransfer/RendererPreferences.ts";

/** Whether this page is the first one on a profile from a backup. */
export const useImportedBackup = create(() => ({ isNew: false }));

/** Takes over the languages and layouts that a restored backup left for the page. */
export async function importPendingRendererPreferences(): Promise<void> {
  try {
    const preferences = await window.dataTransferAPI.getPendingRendererPreferences();
    if (!preferences) return;
    useImportedBackup.setState({ isNew: true });
    applyPendingRendererPreferences(preferences);
    await window.dataTransferAPI.acknowledgePendingRendererPreferences();
  } catch {
    // Until they are acknowledged, they are offered again at every load of the page.
  }
}

/** A backup is outside input: it writes under these two prefixes and nowhere else. */
export function applyPendingRendererPreferences({ language, workbenchLayout }: RendererPreferences): void {
  const store = (prefix: string, key: string, value: string) => {
    if (key.startsWith(prefix) && key !== prefix) localStorage.setItem(key, value);
  };
  for (const [key, value] of Object.entries(language)) store(LANGUAGE_KEY_PREFIX, key, value);
  for (const [key, layout] of Object.entries(workbenchLayout)) {
    store(WORKBENCH_LAYOUT_KEY_PREFIX, key, JSON.stringify(layout));
  }
}

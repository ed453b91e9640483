import { DIRECT_RUNTIME_KEY, type StoreAgentUiState } from "@korvane/protocol";
import type { OpenStore } from "../stores/OpenStore.ts";
import { buildStoreAgentUiState } from "../stores/storeDescriptions.ts";

/** What the extension shows of a browser while the agent isn't at work in it. */
export function agentUiStateOf(
  key: string,
  store: OpenStore | undefined,
  browserServerPort: number,
): StoreAgentUiState {
  if (store) return buildStoreAgentUiState(store, browserServerPort);
  const idle = { mode: "idle", browserServerPort, subtitle: "" } as const;
  if (key === DIRECT_RUNTIME_KEY) return { ...idle, variant: "direct", title: "直连模式" };
  const proxyDetails = { storeName: key, platform: "", ip: "", location: "" };
  return { ...idle, variant: "store", storeId: key, title: key, proxyDetails };
}

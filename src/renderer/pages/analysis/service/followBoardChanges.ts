import { createStore, useStore } from "zustand";
import { rereadQueries } from "../../../shell/operations/queryClient.ts";
import { analysisQueryKeys } from "./analysisQueries.ts";

/** By node: how often each board's text has changed since the window was loaded. */
const textChanges = createStore<Partial<Record<string, number>>>(() => ({}));

/** Another number says that a page which was loaded before shows an old text. */
export const useBoardTextNumber = (nodeId: string) => useStore(textChanges, (changes) => changes[nodeId] ?? 0);

/** A board may change at any time: in a chat, by a scheduled task, or from another window. */
export function followBoardChanges(): () => void {
  return window.dashboardTreeAPI.onBoardChanged(({ nodeId }) => {
    textChanges.setState((changes) => ({ [nodeId]: (changes[nodeId] ?? 0) + 1 }));
    void rereadQueries(analysisQueryKeys.all);
  });
}

import { create } from "zustand";

/** How many tool calls and turns of the agent have ended in this window. Each may have changed any file that is open. */
export const useEndedSteps = create(() => ({ count: 0 }));

import { create } from "zustand";

/** How many of the agent's turns have ended in this window. Each may have changed any file that is open. */
export const useEndedTurns = create(() => ({ count: 0 }));

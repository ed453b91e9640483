import { create } from "zustand";

/** Counts what the agent is known to have ended: tool calls, turns, runs elsewhere. Each may have changed any open file. */
export const useEndedSteps = create(() => ({ count: 0 }));

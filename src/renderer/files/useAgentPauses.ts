import { create } from "zustand";

/** How often the agent has asked something or come to an end, here or elsewhere. By then it may have changed any open file. */
export const useAgentPauses = create(() => ({ count: 0 }));

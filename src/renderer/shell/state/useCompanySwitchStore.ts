import { create } from "zustand";

interface CompanySwitchStore {
  /** Set while a switch that this page started is under way. */
  switchingTargetCompanyId: string | null;
  switchingStartedAt: number | null;
  /** Why the last switch failed. */
  errorMessage: string | null;
  beginSwitch(companyId: string): void;
  finishSwitch(): void;
  failSwitch(message: string): void;
  reset(): void;
}

const NO_SWITCH = { switchingTargetCompanyId: null, switchingStartedAt: null, errorMessage: null };

export const useCompanySwitchStore = create<CompanySwitchStore>((set) => ({
  ...NO_SWITCH,
  beginSwitch: (companyId) =>
    set({ switchingTargetCompanyId: companyId, switchingStartedAt: Date.now(), errorMessage: null }),
  finishSwitch: () => set(NO_SWITCH),
  failSwitch: (errorMessage) => set({ ...NO_SWITCH, errorMessage }),
  reset: () => set(NO_SWITCH),
}));

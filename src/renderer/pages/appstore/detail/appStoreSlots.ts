import type { ComponentType } from "react";
import { create } from "zustand";
import type { ApplicationDetail } from "../service/applicationRecords.ts";

/** What other pages add to an application's tabs. */
export interface AppStoreSlots {
  /** "BI reports": the application's dashboard templates. Without it there is no such tab. */
  ApplicationTemplatesTab?: ComponentType<{ detail: ApplicationDetail }>;
}

export const useAppStoreSlots = create<AppStoreSlots>(() => ({}));

/** For the page's entry. */
export function fillAppStoreSlots(slots: AppStoreSlots): void {
  useAppStoreSlots.setState(slots);
}

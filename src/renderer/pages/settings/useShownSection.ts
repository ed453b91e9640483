import { useEffect, useRef } from "react";
import { create } from "zustand";
import { trackTelemetryEvent } from "../../telemetry/trackTelemetryEvent.ts";
import { normalizeSettingsSection, type SettingsSection } from "./SettingsSection.ts";

interface SectionChoice {
  tabId: string;
  /** By whoever opened the tab. */
  asked: SettingsSection;
  chosen: SettingsSection;
}

/** Outside the page, which is built anew whenever the agent restarts. */
const useSectionChoice = create<SectionChoice | null>(() => null);

/** The section that the tab was last asked for, or that the user has chosen since. */
export function useShownSection(tabId: string, section: string | undefined) {
  const asked = normalizeSettingsSection(section);
  const choice = useSectionChoice();
  const current = choice?.tabId === tabId && choice.asked === asked ? choice : null;
  const shown = current?.chosen ?? asked;
  const select = (chosen: SettingsSection) => useSectionChoice.setState({ tabId, asked, chosen });
  // Asked for this section again after another, the tab has to show it, whatever was chosen in between.
  useEffect(() => {
    if (!current) useSectionChoice.setState({ tabId, asked, chosen: asked });
  }, [current, tabId, asked]);
  return { shown, select };
}

/** Counts each section that comes into view, and the one in view when the tab comes to the front. */
export function useSectionViewEvent(section: SettingsSection, isActive: boolean): void {
  const reported = useRef<SettingsSection>(null);
  useEffect(() => {
    if (isActive && section !== reported.current) trackTelemetryEvent("settings_section_view", { section });
    reported.current = isActive ? section : null;
  }, [section, isActive]);
}

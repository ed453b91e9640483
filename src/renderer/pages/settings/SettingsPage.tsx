/*
 * Puts the navigation beside the chosen settings section. `useShownSection` settles which section
 * that is, from the tab, the section asked for and the user's clicks, and everything else on the
 * page follows from its answer. Each view is reported through `useSectionViewEvent`, which also
 * needs to know whether the page is active.
 */
import type { ComponentType } from "react";
import { useTranslation } from "../../i18n/useTranslation.ts";
import { DataTransferSection } from "./data-transfer/DataTransferSection.tsx";
import { GeneralSettingsSection } from "./general/GeneralSettingsSection.tsx";
import { NotificationsSection } from "./NotificationsSection.tsx";
import { PersonalizationSection } from "./personalization/PersonalizationSection.tsx";
import { SettingsNavigation } from "./SettingsNavigation.tsx";
import type { SettingsSection } from "./SettingsSection.ts";
import { UsageSection } from "./usage/UsageSection.tsx";
import { useSectionViewEvent, useShownSection } from "./useShownSection.ts";

interface SettingsPageProps {
  tabId: string;
  /** Asked for by whoever opened the tab. */
  section?: string;
  isActive?: boolean;
}

/**
 * A new section needs an entry here, in `HEADINGS` and in the navigation's table; the record type
 * makes a gap here a compile error.
 */
const SECTIONS: Record<SettingsSection, ComponentType> = {
  general: GeneralSettingsSection,
  usage: UsageSection,
  personalization: PersonalizationSection,
  "data-transfer": DataTransferSection,
  notifications: NotificationsSection,
};

/**
 * Apart from the navigation's labels because the two may differ: "general" there is
 * "generalSettings" here.
 */
const HEADINGS = {
  general: "generalSettings",
  usage: "usage",
  personalization: "personalization",
  "data-transfer": "dataTransfer",
  notifications: "notifications",
} as const;

export function SettingsPage({ tabId, section, isActive = true }: SettingsPageProps) {
  const { t } = useTranslation("settings");
  // Use `shown` from here on, not `section`, which is only a wish and may be no known name.
  const { shown, select } = useShownSection(tabId, section);
  useSectionViewEvent(shown, isActive);
  const Section = SECTIONS[shown];
  return (
    <div className="@container flex h-full">
      <SettingsNavigation currentSection={shown} onSelectSection={select} />
      <div key={shown} className="page-x min-w-87 flex-1 overflow-y-auto pt-5 pb-10 [scrollbar-gutter:stable]">
        <div className="mx-auto min-w-75 max-w-152">
          <header className="mb-5 flex flex-wrap items-baseline gap-x-3">
            <h2 className="font-semibold text-xl">{t(HEADINGS[shown])}</h2>
            {shown === "usage" && <p className="text-muted-foreground text-xs">{t("dataMayBeDelayed")}</p>}
          </header>
          <Section />
        </div>
      </div>
    </div>
  );
}

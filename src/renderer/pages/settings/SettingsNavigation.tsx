/*
 * Draws the settings sections as a column of buttons, in the order of `SETTINGS_SECTIONS`, and
 * marks the current one. It keeps no state: a click only reports the section, and the page decides
 * what is shown.
 */
import type { Icon } from "@phosphor-icons/react";
import { ArrowsLeftRightIcon } from "@phosphor-icons/react/ArrowsLeftRight";
import { BellIcon } from "@phosphor-icons/react/Bell";
import { CoinsIcon } from "@phosphor-icons/react/Coins";
import { GearSixIcon } from "@phosphor-icons/react/GearSix";
import { SlidersHorizontalIcon } from "@phosphor-icons/react/SlidersHorizontal";
import { useTranslation } from "../../i18n/useTranslation.ts";
import { cn } from "../../ui-kit/cn.ts";
import { CHOSEN, NAV_ROW } from "../../workbench/navigation/railLook.ts";
import { SETTINGS_SECTIONS, type SettingsSection } from "./SettingsSection.ts";

interface SettingsNavigationProps {
  currentSection: SettingsSection;
  onSelectSection(section: SettingsSection): void;
}

/**
 * `satisfies` makes a section without an entry a type error, while `as const` keeps the label keys
 * literal for `t`. The order here has no effect on the order on screen.
 */
const ENTRIES = {
  general: { labelKey: "general", Icon: GearSixIcon },
  usage: { labelKey: "usage", Icon: CoinsIcon },
  personalization: { labelKey: "personalization", Icon: SlidersHorizontalIcon },
  "data-transfer": { labelKey: "dataTransfer", Icon: ArrowsLeftRightIcon },
  notifications: { labelKey: "notifications", Icon: BellIcon },
} as const satisfies Record<SettingsSection, { labelKey: string; Icon: Icon }>;

/** Beside an open chat there may be room for the icons only. */
export function SettingsNavigation({ currentSection, onSelectSection }: SettingsNavigationProps) {
  const { t } = useTranslation("settings");
  return (
    <nav
      aria-label={t("settings")}
      className="surface-frame flex w-56 @max-xl:w-14 shrink-0 flex-col gap-0.5 overflow-y-auto border-r px-2 pt-5"
    >
      <h1 className="@max-xl:sr-only mb-2 px-2.5 font-semibold text-base">{t("settings")}</h1>
      {SETTINGS_SECTIONS.map((section) => {
        const { labelKey, Icon } = ENTRIES[section];
        // Drives both the look and `aria-current`, so what is seen and what is announced agree.
        const isShown = section === currentSection;
        return (
          <button
            key={section}
            type="button"
            aria-current={isShown ? "page" : undefined}
            title={t(labelKey)}
            className={cn(NAV_ROW, "h-9", isShown && [CHOSEN, "font-medium"])}
            onClick={() => onSelectSection(section)}
          >
            <Icon
              size={18}
              weight={isShown ? "duotone" : "regular"}
              className={cn("shrink-0", isShown ? "text-primary" : "text-gray-600")}
            />
            <span className="@max-xl:sr-only truncate">{t(labelKey)}</span>
          </button>
        );
      })}
    </nav>
  );
}

/*
 * Shows the current business application as a button, and a dropdown with all of them to choose
 * from. It keeps no selection of its own: a choice goes out as a code through `onChange`, and the
 * owner hands back the new `app`. When collapsed, the button shows only the badge, while the name
 * moves to a caption and to text for screen readers.
 */
import { CaretUpDownIcon } from "@phosphor-icons/react/CaretUpDown";
import { CheckIcon } from "@phosphor-icons/react/Check";
import { useTranslation } from "../../i18n/useTranslation.ts";
import { cn } from "../../ui-kit/cn.ts";
import { ImageWithFallback } from "../../ui-kit/display/ImageWithFallback.tsx";
import { Dropdown } from "../../ui-kit/overlays/Dropdown.tsx";
import { RailCaption } from "../navigation/RailCaption.tsx";
import { NAV_ROW, RAIL_BUTTON } from "../navigation/railLook.ts";
import type { NormalizedBusinessApp } from "./businessMenus.ts";

interface BusinessAppSelectProps {
  collapsed: boolean;
  /**
   * Must be one of the objects in `apps`, because the popup finds the current choice by identity
   * and not by code. An equal copy would leave every item unmarked.
   */
  app: NormalizedBusinessApp;
  apps: NormalizedBusinessApp[];
  onChange(code: string): void;
}

export function BusinessAppSelect({ collapsed, app, apps, onChange }: BusinessAppSelectProps) {
  const { t } = useTranslation("common");
  const look = collapsed
    ? RAIL_BUTTON
    : cn(NAV_ROW, "mb-2.5 h-9 gap-2 border border-input px-2 font-medium text-foreground");
  const trigger = (
    <button type="button" data-slot="business-app-select" className={look}>
      <span className="sr-only">{t("selectBusinessApp")}</span>
      <BusinessAppBadge app={app} />
      <span className={collapsed ? "sr-only" : "flex-1 truncate"}>{app.name}</span>
      {!collapsed && <CaretUpDownIcon size={12} weight="bold" className="shrink-0 text-gray-500" />}
    </button>
  );
  // Collapsed, the popup opens beside the button with a width of its own, since names wouldn't fit
  // in the width of a badge. Otherwise it opens below and is as wide as its trigger.
  return (
    <Dropdown.Root>
      <Dropdown.Trigger render={<RailCaption content={collapsed && app.name}>{trigger}</RailCaption>} />
      <Dropdown.Popup
        placement={collapsed ? "right-start" : "bottom"}
        sideOffset={collapsed ? 8 : 4}
        className={collapsed ? "w-52" : "w-(--anchor-width)"}
      >
        {apps.map((choice) => (
          <Dropdown.Item key={choice.code} aria-current={choice === app} onClick={() => onChange(choice.code)}>
            <BusinessAppBadge app={choice} />
            <span className="flex-1 truncate">{choice.name}</span>
            {choice === app && <CheckIcon size={14} weight="bold" className="shrink-0 text-primary" />}
          </Dropdown.Item>
        ))}
      </Dropdown.Popup>
    </Dropdown.Root>
  );
}

function BusinessAppBadge({ app }: { app: NormalizedBusinessApp }) {
  // Shared by the picture and the initial, so that the name beside them doesn't shift when one
  // replaces the other.
  const square = "size-5 shrink-0 rounded-sm";
  // Spreading the name splits it by code points, so a character made of a surrogate pair isn't cut
  // in half. An empty name leaves the square blank. The letter is hidden from screen readers
  // because the full name stands next to the badge.
  const initial = (
    <span
      aria-hidden
      className={cn(square, "grid place-items-center bg-tag-blue font-medium text-tag-blue-strong text-xs")}
    >
      {[...app.name][0]?.toUpperCase()}
    </span>
  );
  return <ImageWithFallback src={app.appIcon} fallback={initial} className={cn(square, "object-contain")} />;
}

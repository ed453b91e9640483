/*
 * Switches the rail between "ai" and "business", as a single button when collapsed and as two tabs
 * otherwise. It keeps no state: the choice goes out through `onChange`, and nothing slides until
 * the parent passes the new `value` back.
 */
import { BriefcaseIcon } from "@phosphor-icons/react/Briefcase";
import { useTranslation } from "../../i18n/useTranslation.ts";
import { Mark } from "../../ui-kit/brand/Mark.tsx";
import { cn } from "../../ui-kit/cn.ts";
import { Tabs, TabsList, TabsTrigger } from "../../ui-kit/navigation/Tabs.tsx";
import type { RailMode } from "../layout/WorkbenchLayoutState.ts";
import { RailCaption } from "./RailCaption.tsx";

interface RailModeToggleProps {
  collapsed: boolean;
  value: RailMode;
  onChange(mode: RailMode): void;
}

/**
 * Used by both forms; with reduced motion the change happens without the glide.
 */
const SLIDE = "transition-transform duration-200 ease-out motion-reduce:transition-none";
/**
 * Takes away the active tab's own background and shadow, since the sliding span draws them.
 * `relative` keeps the label above that span.
 */
const TAB = "relative basis-1/2 px-0 not-data-active:font-normal data-active:bg-transparent data-active:shadow-none";

/** Chooses between the application's own pages and the company's menus. */
export function RailModeToggle({ collapsed, value, onChange }: RailModeToggleProps) {
  const { t } = useTranslation("common");
  const isBusiness = value === "business";
  if (collapsed) {
    // The label names the mode a press leads to, while the icon shows the present one: in
    // "business" the briefcase is visible and the label is the text of `aiMode`.
    const otherLabel = t(isBusiness ? "aiMode" : "businessMode");
    // Both icons lie on a strip 14 units wide behind an opening of 7, so moving it left by 7 swaps
    // the mark for the briefcase.
    return (
      <RailCaption content={otherLabel}>
        <button
          type="button"
          aria-label={otherLabel}
          data-rail-mode={value}
          className="focus-ring grid size-9 shrink-0 place-items-center self-center rounded-md bg-gray-150 text-primary hover:bg-gray-200"
          onClick={() => onChange(isBusiness ? "ai" : "business")}
        >
          <span className="size-7 overflow-clip">
            <span className={cn("grid h-7 w-14 grid-cols-2 place-items-center", SLIDE, isBusiness && "-translate-x-7")}>
              <Mark size={18} />
              <BriefcaseIcon size={18} weight="fill" />
            </span>
          </span>
        </button>
      </RailCaption>
    );
  }
  // The sliding span is half the list less 2px and starts 2px from the left. In a list 200px wide
  // it covers 2 to 100, and moved by its own width of 98 it covers 100 to 198, which leaves the
  // same gap on the right. The two triggers' values are the two modes, which is what the cast
  // relies on.
  return (
    <Tabs value={value} onValueChange={(mode) => onChange(mode as RailMode)} className="mx-2 shrink-0">
      <TabsList aria-label={t("navigationMode")} className="relative h-9 bg-gray-150">
        <span
          className={cn(
            "absolute inset-y-0.5 left-0.5 w-[calc(50%-2px)] rounded-[5px] bg-background shadow-xs",
            SLIDE,
            isBusiness && "translate-x-full",
          )}
        />
        <TabsTrigger value="ai" className={TAB}>
          <Mark size={14} className={cn(isBusiness && "text-gray-600")} />
          {t("aiMode")}
        </TabsTrigger>
        <TabsTrigger value="business" className={TAB}>
          <BriefcaseIcon
            size={16}
            weight={isBusiness ? "fill" : "regular"}
            className={cn(isBusiness && "text-primary")}
          />
          {t("businessMode")}
        </TabsTrigger>
      </TabsList>
    </Tabs>
  );
}

/*
 * Lists an application's tools as cards, narrowed by search text and, where some tools are
 * unauthorized, by a row of filter buttons. Both conditions must hold for a tool to be shown.
 * Unauthorized tools carry a lock with a tooltip, and a click on any card opens the dialog with
 * the tool's details.
 */
import { LockIcon } from "@phosphor-icons/react/Lock";
import { MagnifyingGlassIcon } from "@phosphor-icons/react/MagnifyingGlass";
import { WrenchIcon } from "@phosphor-icons/react/Wrench";
import { useState } from "react";
import { useTranslation } from "../../../i18n/useTranslation.ts";
import { SearchInput } from "../../../ui-kit/controls/SearchInput.tsx";
import { StatusPanel } from "../../../ui-kit/feedback/StatusPanel.tsx";
import { Tooltip } from "../../../ui-kit/overlays/Tooltip.tsx";
import { CARD_GRID } from "../cardGrid.ts";
import { EntryCard, EntryGlyph } from "../EntryCard.tsx";
import { matchesText } from "../matchesText.ts";
import { type ApplicationTool, isUnauthorized } from "../service/applicationRecords.ts";
import { ToolDialog } from "./ToolDialog.tsx";

/**
 * `key` is the translation key of the button's label. `as const` keeps the literal values, from
 * which the `Filter` type below is derived, so a new entry here extends the type as well.
 */
const FILTERS = [
  { filter: "all", key: "all" },
  { filter: "authorized", key: "toolAuthorized" },
  { filter: "unauthorized", key: "toolUnauthorized" },
] as const;
type Filter = (typeof FILTERS)[number]["filter"];

export function ApplicationToolsTab({ tools }: { tools: ApplicationTool[] }) {
  const { t } = useTranslation("appstore");
  const [searchText, setSearchText] = useState("");
  const [chosenFilter, setFilter] = useState<Filter>("all");
  const [openTool, setOpenTool] = useState<ApplicationTool>();
  const needsFilter = tools.some(isUnauthorized);
  // When no tool is unauthorized the buttons are hidden, so an earlier choice must not count.
  // Otherwise "unauthorized" could stay in force with an empty list and no button to leave it. The
  // choice is kept and applies again if an unauthorized tool comes back.
  const filter = needsFilter ? chosenFilter : "all";
  // For "authorized" the right side of the comparison is false, so a tool passes if
  // `isUnauthorized` is false too. For "unauthorized" it is true, and the locked tools pass. The
  // search text is then matched against name and description.
  const shown = tools.filter(
    (tool) =>
      (filter === "all" || isUnauthorized(tool) === (filter === "unauthorized")) &&
      matchesText(searchText, tool.toolName, tool.description),
  );
  return (
    <>
      <div className="mb-4 flex flex-wrap items-center justify-between gap-2">
        {needsFilter && (
          <div className="flex gap-1">
            {FILTERS.map((choice) => (
              <button
                key={choice.filter}
                type="button"
                aria-pressed={choice.filter === filter}
                onClick={() => setFilter(choice.filter)}
                className="focus-ring h-8 rounded-full px-3 text-muted-foreground hover:bg-gray-50 aria-pressed:bg-gray-150 aria-pressed:font-medium aria-pressed:text-foreground"
              >
                {t(choice.key)}
              </button>
            ))}
          </div>
        )}
        <div className="w-70 max-w-full">
          <SearchInput placeholder={t("searchTools")} value={searchText} onChange={setSearchText} />
        </div>
      </div>
      {shown.length === 0 && <StatusPanel icon={<MagnifyingGlassIcon />} title={t("noMatchingTools")} />}
      <div className={CARD_GRID}>
        {shown.map((tool) => (
          <EntryCard
            key={tool.toolCode}
            icon={
              <EntryGlyph>
                <WrenchIcon size={18} />
              </EntryGlyph>
            }
            title={tool.toolName}
            description={tool.description}
            onOpen={() => setOpenTool(tool)}
          >
            {isUnauthorized(tool) && (
              <Tooltip content={t("toolNotAuthorized")} delay={100}>
                <span role="img" aria-label={t("toolUnauthorized")} className="relative flex text-gray-500">
                  <LockIcon size={16} />
                </span>
              </Tooltip>
            )}
          </EntryCard>
        ))}
      </div>
      {openTool && <ToolDialog tool={openTool} onClose={() => setOpenTool(undefined)} />}
    </>
  );
}

/*
 * Draws the search field and the row of source buttons above the library. It holds no state: the
 * chosen source and the text come in as props, and changes go out through the two callbacks. Enter
 * doesn't start a search, it only reports one to telemetry.
 */
import { useTranslation } from "../../../i18n/useTranslation.ts";
import { trackTelemetryEvent } from "../../../telemetry/trackTelemetryEvent.ts";
import { SearchInput } from "../../../ui-kit/controls/SearchInput.tsx";
import { isComposingKey } from "../../../ui-kit/isComposingKey.ts";
import type { SkillSourceTab } from "../model/skillSources.ts";

interface SkillFilterBarProps {
  tabs: SkillSourceTab[];
  /**
   * The id of the chosen tab, compared with each tab's `id` to find the pressed button.
   */
  source: string;
  /** Of the chosen source. */
  count: number;
  /**
   * As typed, with its spaces, because it is the field's value.
   */
  searchText: string;
  onSourceChange(source: string): void;
  onSearchChange(text: string): void;
}

export function SkillFilterBar({
  tabs,
  source,
  count,
  searchText,
  onSourceChange,
  onSearchChange,
}: SkillFilterBarProps) {
  const { t } = useTranslation("skills");
  return (
    <div className="page-x flex flex-wrap items-center gap-x-3 gap-y-2 pb-3">
      <div className="w-60 max-w-full">
        <SearchInput
          placeholder={t("searchSkillName")}
          value={searchText}
          onChange={onSearchChange}
          onKeyDown={(event) => {
            // Enter during input-method composition confirms the composed text, so it isn't a
            // submitted search, and neither is Enter in a blank field. The event carries the
            // source but not the text.
            if (event.key !== "Enter" || isComposingKey(event) || !searchText.trim()) return;
            trackTelemetryEvent("skill_search_submitted", { search_scope: source });
          }}
        />
      </div>
      <fieldset aria-label={t("skillSourceFilter")} className="flex min-w-0 flex-wrap gap-1">
        {tabs.map(({ id, label }) => (
          <button
            key={id}
            type="button"
            title={id}
            aria-pressed={id === source}
            onClick={() => onSourceChange(id)}
            className="focus-ring flex h-7 items-center gap-1.5 rounded-md px-2.5 text-muted-foreground text-sm hover:bg-gray-50 aria-pressed:bg-gray-100 aria-pressed:font-medium aria-pressed:text-foreground"
          >
            {label}
            {id === source && <span className="text-gray-600 text-xs">{count}</span>}
          </button>
        ))}
      </fieldset>
    </div>
  );
}

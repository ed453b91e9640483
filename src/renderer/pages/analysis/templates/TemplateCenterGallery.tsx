/*
 * Lets people search, filter, choose and install board templates. The list comes from a query;
 * application, domain and search narrow it to `shown`, which feeds the grid and the box that
 * selects all. Chosen codes are kept apart from the filters, so a template stays chosen while it
 * is hidden, and the bar at the bottom counts and installs hidden ones too. A running batch
 * install empties the choice and disables further installs from the cards.
 */
import type { BoardTemplate } from "@korvane/protocol";
import { MagnifyingGlassIcon } from "@phosphor-icons/react/MagnifyingGlass";
import { PresentationChartIcon } from "@phosphor-icons/react/PresentationChart";
import { uniq, xor } from "es-toolkit";
import { useEffect, useState } from "react";
import { useTranslation } from "../../../i18n/useTranslation.ts";
import { useAppState } from "../../../shell/state/useAppStateStore.ts";
import { FailedState } from "../../../shell/states/FailedState.tsx";
import { cn } from "../../../ui-kit/cn.ts";
import { Button } from "../../../ui-kit/controls/Button.tsx";
import { Checkbox } from "../../../ui-kit/controls/Checkbox.tsx";
import { Input } from "../../../ui-kit/controls/Input.tsx";
import { StatusPanel } from "../../../ui-kit/feedback/StatusPanel.tsx";
import { toast } from "../../../ui-kit/feedback/toast.ts";
import { isBatchInstalling, useTemplateInstalls } from "../install/templateInstalls.ts";
import { useDashboardTemplates } from "../service/analysisQueries.ts";
import { DashboardTemplateGrid } from "./DashboardTemplateGrid.tsx";
import { TemplateCardPlaceholders } from "./TemplateCardPlaceholders.tsx";
import { applicationKeyOf, createApplicationLabelLookup, domainLabelOf, domainOf } from "./templateLabels.ts";
import { MAX_TEMPLATE_SELECTION, matchesTemplateSearch, selectAllShown } from "./templateSelection.ts";

interface TemplateCenterGalleryProps {
  onPreview(template: BoardTemplate): void;
  onInstall(template: BoardTemplate): void;
  /**
   * Gets the templates in the order of the list, not in the order in which they were ticked.
   */
  onInstallSelected(templates: BoardTemplate[]): void;
}

/**
 * Compares by the rules of the locale; a plain sort goes by code units and would put "Zoom" before
 * "ads".
 */
const byLocale = (a: string, b: string) => a.localeCompare(b);

/** All templates, to be found, looked at and installed: one, or up to fifty at a time. */
export function TemplateCenterGallery({ onPreview, onInstall, onInstallSelected }: TemplateCenterGalleryProps) {
  const { t } = useTranslation("analysis");
  const list = useDashboardTemplates();
  // Undefined while there is no access context. The label lookup then starts from an empty list,
  // and applications go by their title-cased codes.
  const scopes = useAppState(({ access }) => access.context?.enterpriseAppScopes);
  const isBusy = useTemplateInstalls(isBatchInstalling);
  const [search, setSearch] = useState("");
  // Null means all applications. "Other" is a key like the rest, for templates that name no
  // application.
  const [application, setApplication] = useState<string | null>(null);
  const [domain, setDomain] = useState<string | null>(null);
  // Codes and not template objects, so that a choice still matches after a refetch has brought new
  // objects.
  const [selected, setSelected] = useState<string[]>([]);
  useEffect(() => {
    // What is being installed is no longer to be chosen.
    if (isBusy) setSelected([]);
  }, [isBusy]);

  // The hooks are all above the returns that follow, since React needs them in the same order at
  // each render.
  const templates = list.data ?? [];
  if (list.isPending) return <TemplateCardPlaceholders count={8} />;
  // A refetch that fails while earlier data is at hand keeps the gallery on screen; only a failure
  // with nothing to show leads to the retry page.
  if (list.isError && !list.data) {
    return <FailedState title={t("templateLoadFailed")} isRetrying={list.isFetching} onRetry={list.refetch} />;
  }
  // For a list that is empty from the start. One that the filters have emptied is handled further
  // down, where the search stays in reach.
  if (templates.length === 0) return <StatusPanel icon={<PresentationChartIcon />} title={t("noTemplates")} />;

  // Undefined scopes are fine here, as the lookup has a default for them.
  const labelOf = createApplicationLabelLookup(scopes);
  // Narrowed by application alone, because the domain chips are made from this list. If it were
  // narrowed by domain as well, choosing one domain would take away the chips of the others.
  const ofApplication = templates.filter((it) => application === null || applicationKeyOf(it) === application);
  const domains = uniq(ofApplication.map(domainOf)).sort(byLocale);
  // All the conditions must hold together. A chosen application or domain goes on narrowing the
  // list while a search has replaced the chips with a count.
  const shown = ofApplication.filter(
    (template) => (domain === null || domainOf(template) === domain) && matchesTemplateSearch(template, search),
  );
  const isSelected = ({ templateCode }: BoardTemplate) => selected.includes(templateCode);
  // Counts hidden choices too, so the bar and the select-all box don't vanish when a filter hides
  // every chosen template.
  const isAnySelected = selected.length > 0;
  // Decides the look of the select-all box: with 20 shown, 5 chosen among them make it
  // indeterminate, 20 tick it, and 0 leave it empty.
  const selectedShown = shown.filter(isSelected).length;
  const warnOfLimit = () => toast.warning(t("maxSelectionReached", { max: MAX_TEMPLATE_SELECTION }));

  return (
    <div className="flex flex-col gap-4">
      {/* Beside the search, so that the templates stay under the pointer that chooses them. */}
      <div className="flex items-center gap-4">
        <Input
          clearable
          value={search}
          aria-label={t("searchTemplates")}
          placeholder={t("searchTemplatesPlaceholder")}
          prefix={<MagnifyingGlassIcon size={16} />}
          className="max-w-90"
          onChange={({ target }) => setSearch(target.value)}
        />
        {isAnySelected && (
          <Checkbox
            className="shrink-0"
            checked={shown.length > 0 && selectedShown === shown.length}
            indeterminate={selectedShown > 0 && selectedShown < shown.length}
            onChange={(isTicked) => setSelected(selectAllShown(selected, shown, isTicked))}
          >
            {t("selectAllFilteredTemplates")}
          </Checkbox>
        )}
      </div>
      {shown.length > 0 &&
        (search.trim() ? (
          <p role="status" className="text-muted-foreground text-sm">
            {t("matchingTemplateCount", { count: shown.length })}
          </p>
        ) : (
          <div className="flex flex-col gap-2">
            <FilterChips
              label={t("applications")}
              allLabel={t("allApplications")}
              keys={uniq(templates.map(applicationKeyOf)).sort(byLocale)}
              labelOf={labelOf}
              chosen={application}
              onChoose={(key) => {
                setApplication(key);
                // The chosen domain may not occur in the new application, and keeping it could
                // leave the list empty.
                setDomain(null);
              }}
            />
            {application !== null && domains.length > 1 && (
              <FilterChips
                label={t("businessDomains")}
                allLabel={t("allBusinessDomains")}
                keys={domains}
                labelOf={domainLabelOf}
                chosen={domain}
                onChoose={setDomain}
              />
            )}
          </div>
        ))}
      {shown.length === 0 ? (
        <StatusPanel
          icon={<MagnifyingGlassIcon />}
          title={t("noMatchingTemplates")}
          description={t("noMatchingTemplatesHint")}
        />
      ) : (
        <DashboardTemplateGrid
          templates={shown}
          getApplicationLabel={labelOf}
          isInstalling={isBusy}
          onPreview={onPreview}
          onInstall={onInstall}
          selectionOf={(template) => ({
            isSelected: isSelected(template),
            isAnySelected,
            isFull: selected.length >= MAX_TEMPLATE_SELECTION,
            // xor drops a code that is there and adds one that isn't: with "a" and "b" chosen,
            // toggling "b" leaves "a", and toggling "c" gives all three. The limit isn't checked
            // here; the card's disabled box keeps to it.
            onToggle: ({ templateCode }) => setSelected(xor(selected, [templateCode])),
            onRefused: warnOfLimit,
          })}
        />
      )}
      {isAnySelected && (
        <div className="sticky bottom-4 flex items-center gap-2 self-center rounded-lg bg-background px-4 py-2.5 text-sm shadow-md">
          <span className="mr-4">
            {t("selectedCountPrefix")}
            <strong className="font-semibold">{t("selectedCountValue", { count: selected.length })}</strong>
            {t("selectedCountSuffix")}
          </span>
          <Button variant="outline" size="sm" onClick={() => setSelected([])}>
            {t("cancel")}
          </Button>
          <Button
            size="sm"
            disabled={!templates.some(isSelected)}
            onClick={() => onInstallSelected(templates.filter(isSelected))}
          >
            {t("installSelected")}
          </Button>
        </div>
      )}
    </div>
  );
}

interface FilterChipsProps {
  label: string;
  allLabel: string;
  keys: string[];
  /**
   * Gives the text for a key. It isn't asked about null, which has allLabel.
   */
  labelOf(key: string): string;
  /**
   * Null stands for the chip that lifts the filter.
   */
  chosen: string | null;
  onChoose(key: string | null): void;
}

/**
 * Puts null before the keys, so the chip for "all" comes first. The choice is kept by the owner;
 * pressing the chosen chip sends the same key again and doesn't clear it.
 */
function FilterChips({ label, allLabel, keys, labelOf, chosen, onChoose }: FilterChipsProps) {
  return (
    <fieldset aria-label={label} className="flex flex-wrap gap-1">
      {[null, ...keys].map((key) => (
        <button
          key={key ?? ""}
          type="button"
          aria-pressed={key === chosen}
          className={cn(
            "focus-ring h-8 rounded-full px-3 text-sm",
            key === chosen ? "bg-gray-150 font-semibold text-primary" : "text-gray-700 hover:bg-gray-50",
          )}
          onClick={() => onChoose(key)}
        >
          {key === null ? allLabel : labelOf(key)}
        </button>
      ))}
    </fieldset>
  );
}

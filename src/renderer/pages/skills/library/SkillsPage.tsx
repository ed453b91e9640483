/*
 * Puts the skill library together: header, filter bar, search result line and a scrolling body.
 * The groups from `useSkillLibrary` are narrowed in two steps, first by source into `chosen`, then
 * by search into `found`, and the body is drawn from the second. One source is shown as a plain
 * grid, all sources as collapsible sections. The filter, the search text and the collapsed
 * sections live here as local state, so they last until the page unmounts.
 */
import { PERSONAL_SOURCE } from "@korvane/protocol";
import { ArrowClockwiseIcon } from "@phosphor-icons/react/ArrowClockwise";
import { MagnifyingGlassIcon } from "@phosphor-icons/react/MagnifyingGlass";
import { PlusIcon } from "@phosphor-icons/react/Plus";
import { PuzzlePieceIcon } from "@phosphor-icons/react/PuzzlePiece";
import { sumBy, xor } from "es-toolkit";
import { useState } from "react";
import { useTranslation } from "../../../i18n/useTranslation.ts";
import { FailedState } from "../../../shell/states/FailedState.tsx";
import { LoadingState } from "../../../shell/states/LoadingState.tsx";
import { Button, type ButtonProps } from "../../../ui-kit/controls/Button.tsx";
import { StatusPanel } from "../../../ui-kit/feedback/StatusPanel.tsx";
import { ALL_SOURCES } from "../model/skillSources.ts";
import {
  buildCreateSkillRequest,
  openSkillChatRequest,
  showSkillError,
  skillErrorMessage,
} from "../service/skillActions.ts";
import { useEnterpriseSkillAccess, useRetryAllSkillSync } from "../service/skillQueries.ts";
import { SkillFilterBar } from "./SkillFilterBar.tsx";
import { SkillGrid } from "./SkillGrid.tsx";
import { matchesSearch } from "./SkillGridItem.ts";
import { SkillGroupSection } from "./SkillGroupSection.tsx";
import { SourceSyncBadge } from "./SourceSyncBadge.tsx";
import { useSkillLibrary } from "./useSkillLibrary.ts";

export function SkillsPage({ title }: { title?: string }) {
  const { t } = useTranslation("skills");
  const { list, tabs, groups } = useSkillLibrary();
  // Undefined until the access has been read, so the warning in the header appears only once the
  // state is known to be "unavailable".
  const access = useEnterpriseSkillAccess().data;
  const retry = useRetryAllSkillSync();
  const [source, setSource] = useState(ALL_SOURCES);
  const [searchText, setSearchText] = useState("");
  // The ids of the collapsed sections. `xor` adds an id that is missing and removes one that is
  // there: ["a", "b"] with "b" becomes ["a"]. Held on the page, it outlasts a change of source or
  // search that takes the sections away.
  const [collapsed, setCollapsed] = useState<string[]>([]);

  // Trimmed for matching and highlighting, while the field keeps the text as typed. Blank input
  // therefore counts as no search.
  const search = searchText.trim();
  const chosen = groups.filter(({ tab }) => source === ALL_SOURCES || tab.id === source);
  // Each group is copied with its hits only. Its `skillCount` stays that of the whole source, so a
  // section's number doesn't shrink with a search.
  const found = chosen.map((group) => ({ ...group, items: group.items.filter((item) => matchesSearch(item, search)) }));
  const foundItems = found.flatMap(({ items }) => items);
  // `mutateAsync` rejects on failure, so the catch both shows the error and prevents an unhandled
  // rejection. The header's button and the badges of the sections all call this one function, and
  // they share `retry.isPending`.
  const retrySync = () => retry.mutateAsync().catch(showSkillError);

  // Called as a function and not drawn as a component: a component declared in here would be a new
  // type on each render, and React would remount all that is below it.
  function body() {
    if (list.isPending) return <LoadingState className="h-full" text={t("loadingSkills")} />;
    // True only when the first load failed. If a later refetch fails, the list that is already
    // there stays on screen.
    if (list.isLoadingError) {
      const texts = { title: t("skillsLoadFailed"), description: skillErrorMessage(list.error) };
      return <FailedState className="h-full" {...texts} isRetrying={list.isFetching} onRetry={list.refetch} />;
    }
    // Only an empty personal source without a search invites the user to create a skill. In the
    // other cases the search or the filter is given as the reason.
    if (foundItems.length === 0) return <NoSkills isUnfilteredPersonal={source === PERSONAL_SOURCE && !search} />;
    if (source !== ALL_SOURCES) return <SkillGrid items={foundItems} search={search} />;
    // Sections without hits are left out, except those whose sync failed, so that their error and
    // retry button stay within reach.
    return found
      .filter(({ items, status }) => items.length > 0 || status.kind === "failed")
      .map(({ tab, items, skillCount, status }) => (
        <SkillGroupSection
          key={tab.id}
          label={tab.label}
          skillCount={skillCount}
          badge={<SourceSyncBadge label={tab.label} status={status} isRetrying={retry.isPending} onRetry={retrySync} />}
          isCollapsed={collapsed.includes(tab.id)}
          onToggle={() => setCollapsed(xor(collapsed, [tab.id]))}
        >
          <SkillGrid items={items} search={search} />
        </SkillGroupSection>
      ));
  }

  // The filter bar's count is taken from `chosen`, before the search, so typing doesn't change it.
  // The number of hits is in the status line instead. In the body, `min-h-0` lets the list shrink
  // and scroll inside the column, and `scroll-pt-12` keeps 48 px free, so that a card scrolled
  // into view on focus isn't hidden by the sticky heading of at least 44 px.
  return (
    <div data-slot="skills-page" className="flex h-full flex-col">
      <header className="page-x flex flex-wrap items-start gap-2 pt-5 pb-4">
        <div className="mr-auto">
          <h1 className="font-semibold text-xl">{title ?? t("skillsCenter")}</h1>
          {access?.state === "unavailable" && (
            <p role="status" className="mt-1 text-sm text-warning">
              {t("enterpriseApplicationSkillsUnavailable")}
            </p>
          )}
        </div>
        {groups.some(({ status }) => status.kind === "failed") && (
          <Button
            variant="outline"
            size="sm"
            className="text-destructive"
            loading={retry.isPending}
            onClick={retrySync}
          >
            <ArrowClockwiseIcon size={16} />
            {t("retrySkillUpdates")}
          </Button>
        )}
        <NewSkillButton />
      </header>
      <SkillFilterBar
        tabs={tabs}
        source={source}
        count={sumBy(chosen, ({ skillCount, items }) => (source === ALL_SOURCES ? skillCount : items.length))}
        searchText={searchText}
        onSourceChange={setSource}
        onSearchChange={setSearchText}
      />
      <p role="status" className="page-x wrap-anywhere not-empty:pb-3 text-muted-foreground text-sm">
        {search && t("searchResults", { count: foundItems.length, query: search })}
      </p>
      <div className="min-h-0 flex-1 scroll-pt-12 overflow-y-auto">{body()}</div>
    </div>
  );
}

function NoSkills({ isUnfilteredPersonal }: { isUnfilteredPersonal: boolean }) {
  const { t } = useTranslation("skills");
  if (!isUnfilteredPersonal) {
    const texts = { title: t("noMatchingSkills"), description: t("tryAnotherKeywordOrFilter") };
    return <StatusPanel className="h-full" icon={<MagnifyingGlassIcon />} {...texts} />;
  }
  const texts = { title: t("noPersonalSkillsYet"), description: t("createFirstSkillDescription") };
  return (
    <StatusPanel className="h-full" icon={<PuzzlePieceIcon />} {...texts}>
      <NewSkillButton variant="outline" />
    </StatusPanel>
  );
}

/**
 * Without a variant, as in the page's header, `Button` uses its own default.
 */
function NewSkillButton({ variant }: Pick<ButtonProps, "variant">) {
  const { t } = useTranslation("skills");
  return (
    <Button variant={variant} size="sm" onClick={() => openSkillChatRequest(buildCreateSkillRequest())}>
      <PlusIcon size={16} />
      {t("newSkill")}
    </Button>
  );
}

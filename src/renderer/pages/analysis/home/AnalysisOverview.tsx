/*
 * Builds the start page of the analysis area: buttons to create or import, the boards opened last
 * as cards, and a few templates to begin from. Recent boards and templates come from separate
 * queries, so each section appears once its own data is there. When the tree is known to be empty
 * and no application scopes are present, a status panel with next steps replaces the whole page.
 * Opening a board or a chat happens here, while importing, previewing and installing are left to
 * the callbacks.
 */
import type { BoardTemplate, RecentBoardTreeNode } from "@korvane/protocol";
import { CaretRightIcon } from "@phosphor-icons/react/CaretRight";
import { DownloadSimpleIcon } from "@phosphor-icons/react/DownloadSimple";
import { PlusIcon } from "@phosphor-icons/react/Plus";
import type { ReactNode } from "react";
import { openChat } from "../../../chat/openers/openChat.ts";
import type { Translate } from "../../../i18n/i18n.ts";
import { useTranslation } from "../../../i18n/useTranslation.ts";
import { useIsAdministrator } from "../../../shell/access/useIsAdministrator.ts";
import { useAppState } from "../../../shell/state/useAppStateStore.ts";
import { FailedState } from "../../../shell/states/FailedState.tsx";
import { openWebAdminPage } from "../../../shell/web-admin/openWebAdminPage.ts";
import { cn } from "../../../ui-kit/cn.ts";
import { Button, type ButtonProps } from "../../../ui-kit/controls/Button.tsx";
import { useCurrentMinute } from "../../../ui-kit/date/useCurrentMinute.ts";
import { StatusPanel } from "../../../ui-kit/feedback/StatusPanel.tsx";
import { PAGE_GLYPHS } from "../../../workbench/registry/pageGlyphs.ts";
import { useDashboardTemplates, useDashboardTree, useRecentBoardNodes } from "../service/analysisQueries.ts";
import { openAnalysisBoard } from "../service/openAnalysisBoard.ts";
import { DashboardTemplateGrid } from "../templates/DashboardTemplateGrid.tsx";
import { TemplateCardPlaceholders } from "../templates/TemplateCardPlaceholders.tsx";
import { TEMPLATE_GRID } from "../templates/templateGrid.ts";
import { createApplicationLabelLookup } from "../templates/templateLabels.ts";

interface AnalysisOverviewProps {
  onImport(): void;
  onShowTemplates(): void;
  onPreview(template: BoardTemplate): void;
  onInstall(template: BoardTemplate): void;
}

const MAX_RECENT = 8;
/**
 * Also the number of placeholders shown while the templates load.
 */
const MAX_TEMPLATES = 4;
const MINUTE_MS = 60_000;

/** What one can begin with: the boards opened last, and the first templates. */
export function AnalysisOverview({ onImport, onShowTemplates, onPreview, onInstall }: AnalysisOverviewProps) {
  const { t } = useTranslation("analysis");
  const tree = useDashboardTree();
  // Empty while loading and after a failure without data, which simply leaves the section out.
  const recent = useRecentBoardNodes(MAX_RECENT).data?.items ?? [];
  // An error replaces the templates only if there are none from before: a failed refresh keeps the
  // earlier ones on screen.
  const templates = useDashboardTemplates();
  // Without an access context the list is empty, both for the check below and for the template
  // labels.
  const scopes = useAppState(({ access }) => access.context?.enterpriseAppScopes) ?? [];
  const shown = templates.data?.slice(0, MAX_TEMPLATES) ?? [];
  // The page may stay open for days, and its boards tell their age.
  useCurrentMinute();

  // A tree that is loading, or failed without data, gives undefined here, not 0, so the empty
  // state doesn't flash up before the answer. Scopes are enough to keep the normal page, even
  // without a board.
  if (tree.data?.tree.nodes.length === 0 && scopes.length === 0) return <AnalysisEmptyState onImport={onImport} />;
  return (
    <div className="flex flex-col gap-8">
      <div className="flex justify-end gap-2">
        <CreateAssetButton />
        <ImportButton onClick={onImport} />
      </div>
      {recent.length > 0 && (
        <section className="flex flex-col gap-4">
          <Heading title={t("recentlyOpened")} subtitle={t("recentlyOpenedSubtitle")} />
          <div className={TEMPLATE_GRID}>
            {recent.map((item, index) => (
              <RecentAssetCard key={item.nodeId} item={item} index={index} />
            ))}
          </div>
        </section>
      )}
      {templates.isPending && <TemplateCardPlaceholders count={MAX_TEMPLATES} />}
      {templates.isError && !templates.data && (
        <FailedState
          className="rounded-lg border"
          title={t("templateLoadFailed")}
          isRetrying={templates.isFetching}
          onRetry={templates.refetch}
        />
      )}
      {shown.length > 0 && (
        <section className="flex flex-col gap-4">
          <Heading
            subtitle={t("quickStartSubtitle")}
            title={
              <button type="button" className="focus-ring flex items-center gap-1 rounded-sm" onClick={onShowTemplates}>
                {t("quickStart")}
                <CaretRightIcon size={14} weight="bold" />
              </button>
            }
          />
          <DashboardTemplateGrid
            templates={shown}
            getApplicationLabel={createApplicationLabelLookup(scopes)}
            onPreview={onPreview}
            onInstall={onInstall}
          />
        </section>
      )}
      {templates.isSuccess && shown.length === 0 && recent.length === 0 && (
        <p className="py-8 text-center text-muted-foreground">{t("noContentHint")}</p>
      )}
    </div>
  );
}

/**
 * Administrators get another title and one more button, which leads to the app market to connect
 * an app.
 */
function AnalysisEmptyState({ onImport }: { onImport(): void }) {
  const { t } = useTranslation("analysis");
  const isAdmin = useIsAdministrator();
  return (
    <StatusPanel className="h-full" icon={<PAGE_GLYPHS.analysis />} title={t(isAdmin ? "noDataAdmin" : "noDataUser")}>
      <CreateAssetButton />
      <ImportButton onClick={onImport} />
      {isAdmin && (
        <Button variant="outline" size="sm" onClick={() => openWebAdminPage("/app/enterprise/app-market")}>
          {t("connectApp")}
        </Button>
      )}
    </StatusPanel>
  );
}

function CreateAssetButton() {
  const { t } = useTranslation("analysis");
  // Hands over the skill with no text, so the new session starts without a ready-made request.
  const create = () => openChat({ newSession: true, content: [{ type: "skill", skillId: "bi-dashboard" }] });
  return (
    <Button size="sm" onClick={create}>
      <PlusIcon size={16} />
      {t("createAsset")}
    </Button>
  );
}

/**
 * Takes nothing but the click handler, so its looks stay the same in both places that use it.
 */
function ImportButton(props: Pick<ButtonProps, "onClick">) {
  const { t } = useTranslation("analysis");
  return (
    <Button variant="outline" size="sm" {...props}>
      <DownloadSimpleIcon size={16} />
      {t("import")}
    </Button>
  );
}

function Heading({ title, subtitle }: { title: ReactNode; subtitle: string }) {
  return (
    <div>
      <h2 className="font-semibold text-base">{title}</h2>
      <p className="text-muted-foreground text-sm">{subtitle}</p>
    </div>
  );
}

/**
 * Chosen by position, not by board: a board that moves up the list changes its tint.
 */
const RECENT_TINTS = [
  "bg-tag-blue text-tag-blue-strong",
  "bg-tag-green text-tag-green-strong",
  "bg-tag-orange text-tag-orange-strong",
  "bg-tag-pink text-tag-pink-strong",
];

/**
 * The tints repeat after four cards, so index 5 gives 5 % 4 = 1, the green one. The age is taken
 * from the clock at rendering, and moves on only when the card renders again.
 */
function RecentAssetCard({ item, index }: { item: RecentBoardTreeNode; index: number }) {
  const { t } = useTranslation("analysis");
  return (
    <button
      type="button"
      className="focus-ring flex items-center gap-3 rounded-lg border bg-card p-3 text-left hover:border-transparent hover:shadow-md"
      onClick={() => openAnalysisBoard(item)}
    >
      <span
        className={cn("grid size-10 shrink-0 place-items-center rounded-md", RECENT_TINTS[index % RECENT_TINTS.length])}
      >
        <PAGE_GLYPHS.board size={20} />
      </span>
      <span className="min-w-0 flex-1">
        <span className="block truncate font-medium text-sm">{item.name}</span>
        <span className="block text-muted-foreground text-xs">{ageOf(item.openTime, Date.now(), t)}</span>
      </span>
    </button>
  );
}

/**
 * Puts an age into words in minutes, hours or days, both times being in milliseconds. An age of 50
 * hours gives 3000 minutes, then 50 hours, and so 2 days.
 */
export function ageOf(openTime: number, now: number, t: Translate<"analysis">): string {
  // Rounds down, so an age of 30 seconds counts as 0 minutes, and 59 minutes 59 seconds as 59.
  const minutes = Math.floor((now - openTime) / MINUTE_MS);
  const hours = Math.floor(minutes / 60);
  if (minutes < 60) return t("minutesAgo", { count: minutes });
  // At exactly 24 hours the wording changes to 1 day.
  return hours < 24 ? t("hoursAgo", { count: hours }) : t("daysAgo", { count: Math.floor(hours / 24) });
}

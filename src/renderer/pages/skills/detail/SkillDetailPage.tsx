/*
 * Loads one skill and shows it as a file tree beside the content of the selected entry.
 * SkillDetailPage decides between failure, loading and the skill; Panes holds the selected key,
 * which the tree sets and Content turns into a panel. The key is one of two fixed ones or a file's
 * absolute path.
 */
import { useMemo, useState } from "react";
import { useTranslation } from "../../../i18n/useTranslation.ts";
import { useAppState } from "../../../shell/state/useAppStateStore.ts";
import { FailedState } from "../../../shell/states/FailedState.tsx";
import { LoadingState } from "../../../shell/states/LoadingState.tsx";
import { StatusPanel } from "../../../ui-kit/feedback/StatusPanel.tsx";
import { buildSkillSourceTabs } from "../model/skillSources.ts";
import { useSkillSync } from "../model/useSkillSync.ts";
import { skillErrorMessage } from "../service/skillActions.ts";
import { useSkillDetail } from "../service/skillQueries.ts";
import { type SkillDetailItem, toSkillDetailItem } from "./SkillDetailItem.ts";
import { SkillDocumentPanel } from "./SkillDocumentPanel.tsx";
import { SkillFilePanel } from "./SkillFilePanel.tsx";
import { OVERVIEW_KEY, SKILL_MD_KEY, SkillFileTree } from "./SkillFileTree.tsx";
import { SkillOverview } from "./SkillOverview.tsx";

export function SkillDetailPage({ skillName, skillSource }: { skillName: string; skillSource?: string }) {
  const { t } = useTranslation("skills");
  const { data: detail, error, isFetching, refetch } = useSkillDetail(skillName, skillSource);
  const applications = useAppState(({ access }) => access.context?.enterpriseAppScopes);
  const sync = useSkillSync();
  // The item is built again only when the answer, the language function, the application scopes or
  // the sync state changes; until there is an answer it is undefined.
  const skill = useMemo(
    () => detail && toSkillDetailItem(detail, buildSkillSourceTabs(t, applications), sync),
    [detail, t, applications, sync],
  );
  // One that is still there stays on screen, even when it can't be read again.
  if (error && (!skill || Object(error).code === "NOT_FOUND")) {
    // NOT_FOUND gets here even with a skill on screen, as that skill is gone. Any other error does
    // so only when there is nothing to show.
    const texts = { title: t("skillDetailLoadFailed"), description: skillErrorMessage(error) };
    return <FailedState className="h-full" {...texts} isRetrying={isFetching} onRetry={refetch} />;
  }
  if (!skill) return <LoadingState className="h-full" text={t("loadingSkillDetails")} />;
  // Another skill, or the same name from another source, mounts new panes and so starts at the
  // overview again, not at a path from the skill before.
  return <Panes key={`${skillSource}:${skillName}`} skill={skill} />;
}

/**
 * The content pane is keyed by the selection, so each entry starts at the top with its own state.
 */
function Panes({ skill }: { skill: SkillDetailItem }) {
  const [selectedKey, select] = useState(OVERVIEW_KEY);
  return (
    <div data-skill-detail={skill.name} className="@container flex h-full text-sm">
      <SkillFileTree skill={skill} selectedKey={selectedKey} onSelect={select} />
      <div key={selectedKey} className="page-x min-w-0 flex-1 overflow-y-auto pt-5 pb-6">
        <Content skill={skill} selectedKey={selectedKey} />
      </div>
    </div>
  );
}

function Content({ skill, selectedKey }: { skill: SkillDetailItem; selectedKey: string }) {
  const { t } = useTranslation("skills");
  if (selectedKey === OVERVIEW_KEY) return <SkillOverview skill={skill} />;
  if (selectedKey === SKILL_MD_KEY) return <SkillDocumentPanel fileName={t("skillMd")} content={skill.content} />;
  // Looked up in the present tree on each render: a file that is missing after a new read ends in
  // the message below, not in a read of its old path.
  const file = skill.fileTree.find(({ absolutePath }) => absolutePath === selectedKey);
  if (file) return <SkillFilePanel file={file} />;
  return <StatusPanel className="h-full" title={t("fileNotFound")} description={t("selectedFileMissing")} />;
}

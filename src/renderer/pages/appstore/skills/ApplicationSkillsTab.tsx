/*
 * Shows an application's skills as a searchable grid of cards and holds back their use until the
 * agent's copies match. The detail supplies the skills and the user's status, the sync hook turns
 * them into a state, and that state drives both the banner and whether a card is usable. The
 * agent's own list adds one thing, the on or off position of the switch. A click on a card opens
 * its description, which works in any sync state.
 */
import { MagnifyingGlassIcon } from "@phosphor-icons/react/MagnifyingGlass";
import { useState } from "react";
import { useTranslation } from "../../../i18n/useTranslation.ts";
import { useAppState } from "../../../shell/state/useAppStateStore.ts";
import { SearchInput } from "../../../ui-kit/controls/SearchInput.tsx";
import { StatusPanel } from "../../../ui-kit/feedback/StatusPanel.tsx";
import { Dialog } from "../../../ui-kit/overlays/Dialog.tsx";
import { useScopedSkillList } from "../../skills/service/skillQueries.ts";
import { useSwitchSkill } from "../../skills/service/useSwitchSkill.ts";
import { CARD_GRID } from "../cardGrid.ts";
import { matchesText } from "../matchesText.ts";
import { type ApplicationDetail, type ApplicationSkill, titleOfSkill } from "../service/applicationRecords.ts";
import { ApplicationSkillCard } from "./ApplicationSkillCard.tsx";
import { SkillsSyncBanner } from "./SkillsSyncBanner.tsx";
import { useSkillsSync } from "./useSkillsSync.ts";

/** An application's skills. They can be used once the agent has them in the versions shown here. */
export function ApplicationSkillsTab({ detail }: { detail: ApplicationDetail }) {
  const { t } = useTranslation("appstore");
  const { appCode, skills, userAppStatus } = detail;
  const isServed = useAppState(({ agentReady, contextReady }) => agentReady && contextReady);
  const isAuthorized = userAppStatus === "authorized";
  // Until the user is authorized and both readiness flags are set, no check starts: the state
  // stays "idle", so there is no banner and the cards aren't usable.
  const sync = useSkillsSync(appCode, skills, isAuthorized && isServed);
  // While this list is loading or disabled it is empty, so each card falls back to being shown as
  // enabled.
  const { data: held = [] } = useScopedSkillList(appCode, { enabled: isAuthorized });
  const switchSkill = useSwitchSkill();
  const [searchText, setSearchText] = useState("");
  // Keeps the skill itself, so an open description stays when a new search text hides its card.
  const [described, describe] = useState<ApplicationSkill>();

  const shown = skills.filter(({ skillName, description }) => matchesText(searchText, skillName, description));
  return (
    <>
      <SkillsSyncBanner state={sync.state} onRetry={sync.retry} />
      <div className="mb-4 w-70 max-w-full">
        <SearchInput placeholder={t("searchSkills")} value={searchText} onChange={setSearchText} />
      </div>
      {shown.length === 0 && <StatusPanel icon={<MagnifyingGlassIcon />} title={t("noMatchingSkills")} />}
      <div className={CARD_GRID}>
        {shown.map((skill) => (
          <ApplicationSkillCard
            key={`${skill.skillCode}:${skill.sha256}`}
            skill={skill}
            appCode={appCode}
            enabled={held.find((own) => own.source === appCode && own.skillCode === skill.skillCode)?.enabled ?? true}
            isUsable={isAuthorized && sync.state === "ready"}
            onSwitch={switchSkill}
            onDescribe={() => describe(skill)}
          />
        ))}
      </div>
      {described && (
        <Dialog open closeable title={titleOfSkill(described)} onOpenChange={() => describe(undefined)}>
          <p className="select-text whitespace-pre-wrap">{described.description}</p>
        </Dialog>
      )}
    </>
  );
}

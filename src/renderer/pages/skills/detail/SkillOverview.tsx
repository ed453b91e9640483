/*
 * Draws the top of a skill's detail page: the name with its controls, a list of facts, and below
 * them the skill's document. What it says about the skill comes from the `skill` prop, except the
 * date of the last change, which is read from the file at `skillPath` through a cached query.
 * Switching is done by the callback of `useSwitchSkill`, which is handed to the switch, so no
 * state is held here.
 */
import { InfoIcon } from "@phosphor-icons/react/Info";
import { useTranslation } from "../../../i18n/useTranslation.ts";
import { formatDate } from "../../../ui-kit/date/formatDate.ts";
import { Badge } from "../../../ui-kit/display/Badge.tsx";
import { Fact } from "../../../ui-kit/display/Fact.tsx";
import { Tooltip } from "../../../ui-kit/overlays/Tooltip.tsx";
import { SkillSwitch } from "../SkillSwitch.tsx";
import { useSwitchSkill } from "../service/useSwitchSkill.ts";
import { SkillActionMenu } from "./SkillActionMenu.tsx";
import type { SkillDetailItem } from "./SkillDetailItem.ts";
import { SkillDocumentPanel } from "./SkillDocumentPanel.tsx";
import { useSkillFileStat } from "./skillFiles.ts";

export function SkillOverview({ skill }: { skill: SkillDetailItem }) {
  const { t } = useTranslation("skills");
  const switchSkill = useSwitchSkill();
  // `data` is undefined while the first read runs and when that read fails. The date fact then
  // says "unknown", as it does for a result whose status isn't "ready".
  const stat = useSkillFileStat(skill.skillPath).data;
  const triggers = (
    <>
      <p>{t("manualTriggerDescription")}</p>
      <p>{t("automaticTriggerDescription")}</p>
    </>
  );
  // The icon has no text of its own, so the button repeats the hint as its label for screen
  // readers.
  const descriptionCaption = (
    <>
      {t("description")}
      <Tooltip content={t("descriptionTooltip")} delay={100} closeOnClick={false}>
        <button type="button" aria-label={t("descriptionTooltip")} className="focus-ring rounded-sm">
          <InfoIcon size={14} />
        </button>
      </Tooltip>
    </>
  );
  // `*:last:w-full` gives the last child of the list a whole row, so the description must stay the
  // last fact.
  return (
    <div className="space-y-5">
      <header className="flex items-center gap-2">
        <h1 className="wrap-anywhere min-w-0 font-semibold text-xl">{skill.name}</h1>
        {skill.syncState === "syncing" && <Badge>{t("syncing")}</Badge>}
        <div className="ml-auto flex shrink-0 items-center gap-2">
          <SkillSwitch skill={skill} onSwitch={switchSkill} />
          <SkillActionMenu skill={skill} />
        </div>
      </header>
      <dl className="flex flex-wrap gap-x-8 gap-y-4 *:last:w-full">
        <Fact name={t("creator")}>{skill.kind === "personal" ? t("me") : skill.sourceLabel}</Fact>
        <Fact name={t("lastUpdated")}>
          {stat?.status === "ready" ? formatDate(new Date(stat.modifiedAt)) : t("unknown")}
        </Fact>
        <Fact name={t("triggerMode")}>
          <Tooltip content={triggers} placement="bottom" delay={100} closeOnClick={false}>
            <button
              type="button"
              className="focus-ring cursor-help rounded-sm text-left font-mono underline decoration-dashed decoration-gray-400 underline-offset-4"
            >
              {skill.command}
            </button>
          </Tooltip>
        </Fact>
        <Fact name={descriptionCaption}>{skill.description}</Fact>
      </dl>
      <SkillDocumentPanel fileName={t("skillMd")} content={skill.content} />
    </div>
  );
}

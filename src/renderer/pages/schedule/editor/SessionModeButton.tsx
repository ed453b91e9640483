import type { CronSessionPolicy } from "@korvane/protocol";
import { CircleIcon } from "@phosphor-icons/react/Circle";
import { InfoIcon } from "@phosphor-icons/react/Info";
import { useState } from "react";
import { useTexts, useTranslation } from "../../../i18n/useTranslation.ts";
import { RadioGroup } from "../../../ui-kit/controls/RadioGroup.tsx";
import { Popover, PopoverContent, PopoverTitle, PopoverTrigger } from "../../../ui-kit/overlays/Popover.tsx";
import { Tooltip } from "../../../ui-kit/overlays/Tooltip.tsx";
import { scheduleTexts } from "../scheduleTexts.ts";
import { ToolbarButton } from "./ToolbarButton.tsx";

interface SessionModeButtonProps {
  policy: CronSessionPolicy;
  onChange(policy: CronSessionPolicy): void;
}

const MODES = {
  reuse_bound_session: { label: "sessionModeReuse", tip: "sessionModeReuseTip" },
  new_session_per_run: { label: "sessionModeNew", tip: "sessionModeNewTip" },
} as const;

/** Whether the runs share a chat. */
export function SessionModeButton({ policy, onChange }: SessionModeButtonProps) {
  const { t } = useTranslation("schedule");
  const texts = useTexts(scheduleTexts);
  const [isOpen, setOpen] = useState(false);
  const mode = t(MODES[policy].label);
  const options = Object.entries(MODES).map(([value, { label, tip }]) => ({
    value,
    label: (
      <span className="flex items-center gap-1.5">
        {t(label)}
        <Tooltip content={<span className="block max-w-66">{t(tip)}</span>}>
          {/* Above the radio's box, which stretches over its words. */}
          <span role="img" aria-label={t(tip)} className="relative flex text-gray-500">
            <InfoIcon aria-hidden size={14} />
          </span>
        </Tooltip>
      </span>
    ),
  }));

  function choose(value: string) {
    onChange(value as CronSessionPolicy);
    setOpen(false);
  }

  return (
    <Popover open={isOpen} onOpenChange={setOpen}>
      <PopoverTrigger render={<ToolbarButton aria-label={texts("sessionModeOf", { mode })} />}>
        <CircleIcon aria-hidden size={12} weight="bold" />
        <span className="truncate">{mode}</span>
      </PopoverTrigger>
      <PopoverContent side="top" align="start" sideOffset={8} className="w-50">
        <PopoverTitle className="text-gray-600 text-xs">{t("sessionMode")}</PopoverTitle>
        <RadioGroup aria-label={t("sessionMode")} options={options} value={policy} onChange={choose} />
      </PopoverContent>
    </Popover>
  );
}

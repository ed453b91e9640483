import { CaretDownIcon } from "@phosphor-icons/react/CaretDown";
import { CheckIcon } from "@phosphor-icons/react/Check";
import { WarningIcon } from "@phosphor-icons/react/Warning";
import { useState } from "react";
import { useTranslation } from "../../../i18n/useTranslation.ts";
import { Spinner } from "../../../ui-kit/brand/Spinner.tsx";
import { cn } from "../../../ui-kit/cn.ts";

export type StepState = "Completed" | "InProgress" | "Failed" | "Pending";

export interface LaunchStep {
  label: string;
  state: StepState;
}

const TEXT_LOOKS: Record<StepState, string> = {
  Completed: "text-muted-foreground",
  InProgress: "font-medium text-foreground",
  Failed: "font-medium text-destructive",
  Pending: "text-gray-500",
};

/** All steps of a launch, folded away at first. */
export function LaunchDetails({ steps }: { steps: LaunchStep[] }) {
  const { t } = useTranslation("browser");
  const [isOpen, setIsOpen] = useState(false);
  return (
    <>
      <button
        type="button"
        aria-expanded={isOpen}
        className="focus-ring mt-5 flex items-center gap-1 rounded-sm font-medium text-foreground"
        onClick={() => setIsOpen(!isOpen)}
      >
        {t(isOpen ? "browserLaunchHideDetails" : "browserLaunchViewDetails")}
        <CaretDownIcon aria-hidden size={12} weight="bold" className={cn("text-gray-500", isOpen && "rotate-180")} />
      </button>
      {isOpen && (
        <ol aria-label={t("browserLaunchSteps")} className="mt-2 border-border border-t pt-2">
          {steps.map((step, index) => (
            <LaunchStepItem key={step.label} {...step} number={index + 1} />
          ))}
        </ol>
      )}
    </>
  );
}

function LaunchStepItem({ label, state, number }: LaunchStep & { number: number }) {
  const { t } = useTranslation("browser");
  const stateWord = t(`browserLaunchStep${state}`);
  return (
    <li
      aria-label={`${label} — ${stateWord}`}
      aria-current={state === "InProgress" || state === "Failed" ? "step" : undefined}
      className={cn("flex gap-3 py-1.5", TEXT_LOOKS[state])}
    >
      <span aria-hidden className="grid size-5 shrink-0 place-items-center text-xs">
        {state === "Completed" && <CheckIcon size={14} weight="bold" className="text-success" />}
        {state === "InProgress" && <Spinner className="text-primary" />}
        {state === "Failed" && <WarningIcon size={16} weight="fill" />}
        {state === "Pending" && number}
      </span>
      <span className="flex-1">
        {label}
        {state === "Failed" && (
          <span className="block font-normal text-muted-foreground text-xs">{t("browserLaunchStepFailedHint")}</span>
        )}
      </span>
      {state === "InProgress" && (
        <span className="self-center font-normal text-muted-foreground text-xs">{stateWord}</span>
      )}
    </li>
  );
}

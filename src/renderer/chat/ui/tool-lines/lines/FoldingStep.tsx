import type { Icon } from "@phosphor-icons/react";
import { CaretDownIcon } from "@phosphor-icons/react/CaretDown";
import { CaretUpIcon } from "@phosphor-icons/react/CaretUp";
import { type ReactNode, useState } from "react";
import { cn } from "../../../../ui-kit/cn.ts";
import { StepText } from "./StepText.tsx";
import { stepButton, stepIcon } from "./stepStyles.ts";

interface FoldingStepProps {
  icon: Icon;
  title: string;
  isRunning?: boolean;
  /** While folded, the caret shows only under the pointer or with the keyboard's focus. */
  quietCaret?: boolean;
  /** Both are given where the owner decides when it is open. */
  expanded?: boolean;
  onExpandedChange?: (expanded: boolean) => void;
  children: ReactNode;
}

/** A line with details that hang below it, open at first. */
export function FoldingStep({ icon: StepIcon, title, isRunning, quietCaret, children, ...owner }: FoldingStepProps) {
  const [ownExpanded, setOwnExpanded] = useState(true);
  const { expanded = ownExpanded, onExpandedChange: setExpanded = setOwnExpanded } = owner;
  const Caret = expanded ? CaretUpIcon : CaretDownIcon;
  const caretAtRest =
    quietCaret && !expanded && "opacity-0 group-hover/step:opacity-100 group-focus-visible/step:opacity-100";
  return (
    <div>
      <button
        type="button"
        aria-expanded={expanded}
        aria-label={title}
        className={cn(stepButton, "group/step")}
        onClick={() => setExpanded(!expanded)}
      >
        <StepIcon {...stepIcon()} />
        <StepText status={isRunning ? "running" : undefined}>{title}</StepText>
        <Caret aria-hidden size={12} weight="bold" className={cn("shrink-0 text-gray-400", caretAtRest)} />
      </button>
      {expanded && <div className="ml-[7.5px] border-l border-gray-300 pl-[15.5px]">{children}</div>}
    </div>
  );
}

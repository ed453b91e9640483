/*
 * Shows a question mark with a tooltip, or nothing for an empty text, so that callers needn't test
 * the text first; it also serves as the button's label.
 */
import { QuestionIcon } from "@phosphor-icons/react/Question";
import { cn } from "../../../ui-kit/cn.ts";
import { Tooltip } from "../../../ui-kit/overlays/Tooltip.tsx";

export function HelpIcon({ text, className }: { text: string; className?: string }) {
  if (!text) return null;
  return (
    <Tooltip content={text} closeOnClick={false}>
      <button
        type="button"
        aria-label={text}
        className={cn("focus-ring shrink-0 rounded-full text-gray-500", className)}
      >
        <QuestionIcon aria-hidden size={14} />
      </button>
    </Tooltip>
  );
}

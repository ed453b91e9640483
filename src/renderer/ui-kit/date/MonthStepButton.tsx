/*
 * Draws an icon button whose caret and label follow the sign of `step`. It changes no month
 * itself; that is left to the `onClick` of the caller.
 */
import { CaretLeftIcon } from "@phosphor-icons/react/CaretLeft";
import { CaretRightIcon } from "@phosphor-icons/react/CaretRight";
import { cn } from "../cn.ts";
import { Button, type ButtonProps } from "../controls/Button.tsx";
import { useKitTexts } from "../KitTextsProvider.tsx";

export function MonthStepButton({ step, className, ...props }: { step: -1 | 1 } & ButtonProps) {
  const texts = useKitTexts();
  const Caret = step < 0 ? CaretLeftIcon : CaretRightIcon;
  // `props` come last, so a label given by the caller wins.
  return (
    <Button
      variant="ghost"
      size="icon"
      aria-label={step < 0 ? texts.previousMonth : texts.nextMonth}
      className={cn("text-gray-600", className)}
      {...props}
    >
      <Caret size={16} />
    </Button>
  );
}

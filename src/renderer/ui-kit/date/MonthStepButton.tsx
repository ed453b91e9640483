import { CaretLeftIcon } from "@phosphor-icons/react/CaretLeft";
import { CaretRightIcon } from "@phosphor-icons/react/CaretRight";
import { cn } from "../cn.ts";
import { Button, type ButtonProps } from "../controls/Button.tsx";

export function MonthStepButton({ step, className, ...props }: { step: -1 | 1 } & ButtonProps) {
  const Caret = step < 0 ? CaretLeftIcon : CaretRightIcon;
  return (
    <Button
      variant="ghost"
      size="icon"
      aria-label={step < 0 ? "Previous month" : "Next month"}
      className={cn("text-gray-600", className)}
      {...props}
    >
      <Caret size={16} />
    </Button>
  );
}

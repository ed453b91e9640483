/*
 * Shows the position among the cards, with an arrow to either side when there is more than one.
 * The index counts from 0 and belongs to the caller, who gets the new one through `onTurn`; the
 * text shows it plus 1.
 */
import { CaretLeftIcon } from "@phosphor-icons/react/CaretLeft";
import { CaretRightIcon } from "@phosphor-icons/react/CaretRight";
import { useTranslation } from "../../../i18n/useTranslation.ts";
import { IconButton } from "../../../ui-kit/controls/IconButton.tsx";

interface CardPagerProps {
  kind: "clarification" | "approval";
  index: number;
  /** How many cards there are to turn to. */
  count: number;
  /** How many the agent has announced. */
  total?: number;
  disabled?: boolean;
  onTurn(index: number): void;
}

/**
 * With `count` 1 and `total` 3 both arrows appear but are disabled: index 0 is the first card and
 * also the last that can be turned to.
 */
export function CardPager({ kind, index, count, total = count, disabled, onTurn }: CardPagerProps) {
  const { t } = useTranslation("chat");
  return (
    <div className="flex h-7 shrink-0 items-center gap-0.5 text-muted-foreground text-xs">
      {total > 1 && (
        <IconButton label={t(`${kind}.previous`)} disabled={disabled || index === 0} onClick={() => onTurn(index - 1)}>
          <CaretLeftIcon size={12} weight="bold" />
        </IconButton>
      )}
      {t(`${kind}.page`, { current: index + 1, total })}
      {total > 1 && (
        <IconButton
          label={t(`${kind}.next`)}
          disabled={disabled || index === count - 1}
          onClick={() => onTurn(index + 1)}
        >
          <CaretRightIcon size={12} weight="bold" />
        </IconButton>
      )}
    </div>
  );
}

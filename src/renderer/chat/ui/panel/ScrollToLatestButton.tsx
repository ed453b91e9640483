/*
 * Draws a round button that reports its click; the scrolling itself is left to the owner. Its
 * position is absolute, so it is placed against the nearest positioned ancestor.
 */
import { ArrowDownIcon } from "@phosphor-icons/react/ArrowDown";
import { chatControlTexts } from "../../../i18n/chatControlTexts.ts";
import { useTexts } from "../../../i18n/useTranslation.ts";
import { IconButton } from "../../../ui-kit/controls/IconButton.tsx";

/** Floats over the end of the thread's area. */
export function ScrollToLatestButton({ onClick }: { onClick(): void }) {
  const t = useTexts(chatControlTexts);
  return (
    <IconButton
      label={t("scrollToLatestMessages")}
      className="surface-sheet absolute bottom-2 left-1/2 size-8 -translate-x-1/2 rounded-full shadow-md"
      onClick={() => onClick()}
    >
      <ArrowDownIcon size={16} />
    </IconButton>
  );
}

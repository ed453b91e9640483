import type { ReactNode } from "react";
import { chatControlTexts } from "../../../../i18n/chatControlTexts.ts";
import { useTexts } from "../../../../i18n/useTranslation.ts";
import { ScrollStrip } from "../../../../ui-kit/navigation/ScrollStrip.tsx";

/** One row of chips without a scrollbar. Where more lies beyond an edge, a button brings the next chip. */
export function AttachmentScroller({ children }: { children: ReactNode }) {
  const texts = useTexts(chatControlTexts);
  return (
    <ScrollStrip size="sm" content={children} more={{ left: texts("scrollLeft"), right: texts("scrollRight") }}>
      {children}
    </ScrollStrip>
  );
}

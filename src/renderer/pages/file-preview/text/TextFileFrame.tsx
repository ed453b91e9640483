/*
 * Wraps a text preview in the common file frame, handing it a warning badge as `aside` when
 * `truncated` is set and `false` otherwise, so that the viewer needn't build the badge itself.
 */
import type { ReactNode } from "react";
import { useTranslation } from "../../../i18n/useTranslation.ts";
import { Badge } from "../../../ui-kit/display/Badge.tsx";
import { FileFrame } from "../FileFrame.tsx";
import type { ViewerProps } from "../ViewerProps.ts";

/** Says when the text is only the beginning of the file. */
export function TextFileFrame({
  stat,
  truncated,
  children,
}: ViewerProps & { truncated: boolean; children: ReactNode }) {
  const { t } = useTranslation("common");
  return (
    <FileFrame stat={stat} aside={truncated && <Badge variant="warning">{t("truncatedPreview")}</Badge>}>
      {children}
    </FileFrame>
  );
}

import type { ReactNode } from "react";
import { useTranslation } from "../../../i18n/useTranslation.ts";
import { Badge } from "../../../ui-kit/display/Badge.tsx";
import type { ViewerProps } from "../ViewerProps.ts";

/** Names the file above its text, and says when that is only the beginning. */
export function TextFileFrame({
  stat,
  truncated,
  children,
}: ViewerProps & { truncated: boolean; children: ReactNode }) {
  const { t } = useTranslation("common");
  return (
    <div className="flex h-full flex-col">
      <div className="flex items-center gap-3 border-border border-b px-5.5 py-2.5">
        <div className="min-w-0 flex-1 select-text">
          <h2 className="truncate font-medium text-sm">{stat.fileName}</h2>
          <p title={stat.resolvedPath} className="truncate text-muted-foreground text-xs">
            {stat.resolvedPath}
          </p>
        </div>
        {truncated && <Badge variant="warning">{t("truncatedPreview")}</Badge>}
      </div>
      <div className="min-h-0 flex-1">{children}</div>
    </div>
  );
}

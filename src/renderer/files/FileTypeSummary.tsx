import { useTranslation } from "../i18n/useTranslation.ts";
import { cn } from "../ui-kit/cn.ts";
import { lookupFileType } from "./lookupFileType.ts";

export interface FileTypeSummaryProps {
  fileName: string;
  mimeType?: string | null;
  /** The second line. Without it, the name of the file's type. */
  description?: string;
  /** "small" in a chip of the composer, "regular" in a row of the thread. */
  size?: "small" | "regular";
}

/** A file's icon tile, name and type: what a file's card holds. */
export function FileTypeSummary({ fileName, mimeType, description, size = "small" }: FileTypeSummaryProps) {
  const { t } = useTranslation("chat");
  const { Icon, iconClassName, iconBackgroundClassName, labelKey } = lookupFileType(fileName, mimeType);
  const isSmall = size === "small";
  return (
    <span className={cn("flex min-w-0 flex-1 items-center text-left", isSmall ? "gap-2" : "gap-2.5")}>
      <span
        className={cn(
          "grid shrink-0 place-items-center rounded-md",
          isSmall ? "size-8" : "size-9",
          iconBackgroundClassName,
        )}
      >
        <Icon aria-hidden size={isSmall ? 20 : 22} className={iconClassName} />
      </span>
      <span className="min-w-0">
        <span className={cn("block truncate font-medium text-foreground", isSmall ? "text-xs" : "text-sm")}>
          {fileName}
        </span>
        <span className="block truncate text-muted-foreground text-xs">
          {description ?? t(`artifact.types.${labelKey}`)}
        </span>
      </span>
    </span>
  );
}

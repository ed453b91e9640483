import { useTranslation } from "../../../i18n/useTranslation.ts";

export function ChatEmptyState() {
  const { t } = useTranslation("chat");
  return (
    <div className="flex h-full flex-col items-center justify-center gap-1 p-6 text-center text-muted-foreground text-sm">
      <p className="font-medium">{t("empty.tagline1")}</p>
      <p>{t("empty.tagline2")}</p>
    </div>
  );
}

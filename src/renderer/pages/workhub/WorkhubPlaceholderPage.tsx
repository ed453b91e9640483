import { useTranslation } from "../../i18n/useTranslation.ts";
import { Badge } from "../../ui-kit/display/Badge.tsx";

export function WorkhubPlaceholderPage({ title, description }: { title: string; description: string }) {
  const { t } = useTranslation("common");
  return (
    <div className="flex h-full items-center justify-center p-6">
      <div className="flex max-w-md flex-col items-center gap-2 rounded-lg border border-border p-6 text-center">
        <Badge className="uppercase">{t("workhub")}</Badge>
        <h1 className="font-semibold text-xl">{title}</h1>
        <p className="text-muted-foreground text-sm">{description}</p>
      </div>
    </div>
  );
}

import { useTranslation } from "../../../i18n/useTranslation.ts";
import { TEMPLATE_GRID } from "./templateGrid.ts";

/** Keeps the cards' places while they load. */
export function TemplateCardPlaceholders({ count }: { count: number }) {
  const { t } = useTranslation("common");
  return (
    <div role="status" aria-label={t("loading")} className={TEMPLATE_GRID}>
      {Array.from({ length: count }, (_, index) => (
        // biome-ignore lint/suspicious/noArrayIndexKey: they are all the same
        <div key={index} className="h-68 rounded-lg bg-gray-100" />
      ))}
    </div>
  );
}

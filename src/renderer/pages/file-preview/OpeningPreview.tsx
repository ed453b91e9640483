/*
 * Fills its parent's height with the translated loading text for an opening preview.
 */
import { useTranslation } from "../../i18n/useTranslation.ts";
import { LoadingState } from "../../shell/states/LoadingState.tsx";

export function OpeningPreview() {
  const { t } = useTranslation("common");
  return <LoadingState className="h-full flex-col" text={t("openingPreview")} />;
}

/*
 * Puts a translated busy notice into the frame; without `spinning`, undefined is passed on and the
 * notice's own default, true, applies.
 */
import { useTranslation } from "../../i18n/useTranslation.ts";
import { AppFrame } from "./AppFrame.tsx";
import { BusyNotice } from "./BusyNotice.tsx";

export function StartingScreen({ spinning }: { spinning?: boolean }) {
  const { t } = useTranslation("common");
  return (
    <AppFrame>
      <BusyNotice text={t("korvaneStarting")} spinning={spinning} />
    </AppFrame>
  );
}

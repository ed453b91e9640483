/*
 * Catches render errors from the tree passed to it and shows a translated notice in its place. The
 * fallback doesn't take the boundary's reset, so the way on from there is a reload of the page.
 */
import { WarningCircleIcon } from "@phosphor-icons/react/WarningCircle";
import type { ReactNode } from "react";
import { useTranslation } from "../../i18n/useTranslation.ts";
import { Button } from "../../ui-kit/controls/Button.tsx";
import { NoticeScreen } from "../startup/NoticeScreen.tsx";
import { ErrorBoundary } from "./ErrorBoundary.tsx";

export function AppErrorBoundary({ children }: { children: ReactNode }) {
  return (
    <ErrorBoundary context={{ scope: "app", pageType: "app" }} fallback={() => <AppErrorFallback />}>
      {children}
    </ErrorBoundary>
  );
}

/**
 * A component of its own because it calls a hook, which a callback run inside a class's render may
 * not do.
 */
function AppErrorFallback() {
  const { t } = useTranslation("common");
  return (
    <NoticeScreen
      icon={<WarningCircleIcon className="text-destructive" />}
      title={t("somethingWentWrong")}
      description={t("appReloadRequiredDescription")}
    >
      <Button onClick={() => location.reload()}>{t("reloadApp")}</Button>
    </NoticeScreen>
  );
}

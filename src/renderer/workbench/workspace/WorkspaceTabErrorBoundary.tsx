import { WarningCircleIcon } from "@phosphor-icons/react/WarningCircle";
import type { ReactNode } from "react";
import { useTranslation } from "../../i18n/useTranslation.ts";
import { ErrorBoundary } from "../../shell/errors/ErrorBoundary.tsx";
import { Button } from "../../ui-kit/controls/Button.tsx";
import { StatusPanel } from "../../ui-kit/feedback/StatusPanel.tsx";
import type { WorkspaceTab } from "../tabs/model/WorkspaceTabsState.ts";

interface WorkspaceTabErrorBoundaryProps {
  tab: WorkspaceTab;
  /** Must build the boundary anew, together with the page. */
  onRetry(tabId: string): void;
  onClose(tabId: string): void;
  children: ReactNode;
}

export function WorkspaceTabErrorBoundary({ tab, onRetry, onClose, children }: WorkspaceTabErrorBoundaryProps) {
  const { t } = useTranslation("common");
  const { id: tabId, kind: tabKind, resourceKey } = tab;
  return (
    <ErrorBoundary
      context={{ scope: "workspace-tab", pageType: "workspace-tab", tabId, tabKind, resourceKey }}
      fallback={() => (
        <StatusPanel
          role="alert"
          className="h-full"
          icon={<WarningCircleIcon className="text-destructive" />}
          title={t("workspacePageUnavailable")}
          description={t("workspacePageUnavailableDescription")}
        >
          <Button size="sm" onClick={() => onRetry(tabId)}>
            {t("retry")}
          </Button>
          <Button size="sm" variant="outline" onClick={() => onClose(tabId)}>
            {t("closeTab")}
          </Button>
        </StatusPanel>
      )}
    >
      {children}
    </ErrorBoundary>
  );
}

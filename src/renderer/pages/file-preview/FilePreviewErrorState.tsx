import { FileXIcon } from "@phosphor-icons/react/FileX";
import { Button } from "../../ui-kit/controls/Button.tsx";
import { StatusPanel } from "../../ui-kit/feedback/StatusPanel.tsx";

interface PanelAction {
  label: string;
  onClick(): void;
}

export interface FilePreviewErrorStateProps {
  title: string;
  description?: string;
  primaryAction?: PanelAction;
  secondaryAction?: PanelAction;
}

/** Stands in place of a file that isn't shown. */
export function FilePreviewErrorState({ primaryAction, secondaryAction, ...texts }: FilePreviewErrorStateProps) {
  return (
    <StatusPanel role="alert" className="mx-auto h-full max-w-110" icon={<FileXIcon />} {...texts}>
      {(primaryAction || secondaryAction) && (
        <>
          {secondaryAction && (
            <Button size="sm" variant="outline" onClick={() => secondaryAction.onClick()}>
              {secondaryAction.label}
            </Button>
          )}
          {primaryAction && (
            <Button size="sm" onClick={() => primaryAction.onClick()}>
              {primaryAction.label}
            </Button>
          )}
        </>
      )}
    </StatusPanel>
  );
}

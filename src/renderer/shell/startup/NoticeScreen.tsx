import { cn } from "../../ui-kit/cn.ts";
import { StatusPanel, type StatusPanelProps } from "../../ui-kit/feedback/StatusPanel.tsx";
import { AppFrame } from "./AppFrame.tsx";

/** A whole window that says why there is no workbench, and offers the next step. */
export function NoticeScreen({ className, ...props }: StatusPanelProps) {
  return (
    <AppFrame>
      <StatusPanel
        role="alert"
        className={cn("max-w-90 p-0 [&_button]:min-w-28 [&_h2]:text-base", className)}
        {...props}
      />
    </AppFrame>
  );
}

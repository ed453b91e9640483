import { InfoIcon } from "@phosphor-icons/react/Info";
import type { ReactNode } from "react";

/** Says what the member lacks, beside the step that helps. */
export function AppStoreNoticeBanner({ children, action }: { children: ReactNode; action?: ReactNode }) {
  return (
    <div className="mb-4 flex flex-wrap items-center gap-x-3 gap-y-2 rounded-lg border border-border px-4 py-3 text-sm">
      <InfoIcon size={16} className="shrink-0 text-gray-500" />
      <p className="min-w-50 flex-1">{children}</p>
      {action}
    </div>
  );
}

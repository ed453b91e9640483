import { XIcon } from "@phosphor-icons/react/X";
import { cn } from "../../ui-kit/cn.ts";
import { endsDoubleClick } from "../../ui-kit/repeatedClicks.ts";
import { workspaceTabs } from "../tabs/useWorkspaceTabsStore.ts";

/** For the pointer only, since it lies inside another control. The keyboard has Ctrl+W and the context menu. */
export function CloseMark({ tabId, className }: { tabId: string; className?: string }) {
  return (
    <span
      aria-hidden
      data-slot="close-mark"
      className={cn(
        "grid size-4.5 shrink-0 place-items-center rounded-sm text-gray-500 hover:bg-gray-150 hover:text-foreground",
        className,
      )}
      onPointerDown={(event) => event.button === 0 && event.stopPropagation()}
      onClick={(event) => {
        event.stopPropagation();
        if (!endsDoubleClick(event)) workspaceTabs().closeTab(tabId, "tab_button");
      }}
    >
      <XIcon size={12} weight="bold" />
    </span>
  );
}

/*
 * Draws the round button that opens the assistant, and joins it to the drag. The hook supplies the
 * offset as CSS variables, which the class names turn into a translation, and it holds back the
 * click that ends a drag.
 */
import { memo } from "react";
import { useTranslation } from "../../../i18n/useTranslation.ts";
import { Mark } from "../../../ui-kit/brand/Mark.tsx";
import { IconButton } from "../../../ui-kit/controls/IconButton.tsx";
import { type LauncherDock, useAssistantLauncherDrag } from "./useAssistantLauncherDrag.ts";

/** Floats over the page while the assistant is hidden. It can be dragged off whatever it covers. */
export const AssistantLauncher = memo(function AssistantLauncher({
  onOpen,
  ...dock
}: LauncherDock & { onOpen(): void }) {
  const { t } = useTranslation("common");
  // Runs before the return below, as a hook must. The height is kept in its state, so a launcher
  // that was hidden comes back where the user left it.
  const dragProps = useAssistantLauncherDrag(dock);
  if (!dock.visible) return null;
  return (
    <IconButton
      label={t("expandAssistant")}
      tooltipPlacement="left"
      variant="outline"
      className="absolute top-0 right-2 size-10 translate-x-(--assistant-launcher-x) translate-y-(--assistant-launcher-y) touch-none rounded-full shadow-md ease-out [app-region:no-drag] transition-[translate] motion-reduce:transition-none duration-200 data-dragging:cursor-grabbing data-dragging:duration-0"
      onClick={onOpen}
      {...dragProps}
    >
      <Mark size={18} />
    </IconButton>
  );
});

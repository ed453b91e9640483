import type { Icon } from "@phosphor-icons/react";
import { IconButton, type IconButtonProps } from "../../../ui-kit/controls/IconButton.tsx";

/** Takes clicks also where the header moves the window. */
export function ChatHeaderIconButton({ icon: Glyph, ...props }: IconButtonProps & { icon: Icon }) {
  return (
    <IconButton tooltipPlacement="bottom" className="[app-region:no-drag] aria-expanded:bg-gray-100" {...props}>
      <Glyph size={18} />
    </IconButton>
  );
}

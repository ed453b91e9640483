/*
 * Gives the collapsed rail a square icon button that opens a menu to its right and shows its name
 * as a caption.
 */
import type { Icon } from "@phosphor-icons/react";
import type { ReactNode } from "react";
import { cn } from "../../ui-kit/cn.ts";
import { DropdownMenu, DropdownMenuContent, DropdownMenuTrigger } from "../../ui-kit/overlays/DropdownMenu.tsx";
import { RailCaption } from "./RailCaption.tsx";
import { CHOSEN, RAIL_BUTTON } from "./railLook.ts";

interface RailMenuButtonProps {
  Icon: Icon;
  label: string;
  /**
   * Tints the button and fills its icon; left out, it counts as false.
   */
  active?: boolean;
  /** The menu's items. */
  children: ReactNode;
}

/** What is a section of the expanded navigation is a menu of the collapsed one. */
export function RailMenuButton({ Icon, label, active, children }: RailMenuButtonProps) {
  // The trigger sits inside the caption, so one button serves both tooltip and menu. It shows just
  // an icon, hence the label as its accessible name.
  return (
    <DropdownMenu>
      <RailCaption content={label}>
        <DropdownMenuTrigger aria-label={label} className={cn(RAIL_BUTTON, active && [CHOSEN, "text-primary"])}>
          <Icon size={18} weight={active ? "fill" : "regular"} />
        </DropdownMenuTrigger>
      </RailCaption>
      <DropdownMenuContent side="right" align="center" sideOffset={8} className="w-auto max-w-64 bg-popover">
        {children}
      </DropdownMenuContent>
    </DropdownMenu>
  );
}

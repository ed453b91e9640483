import type { Icon, IconWeight } from "@phosphor-icons/react";
import { useState } from "react";
import { cn } from "../../ui-kit/cn.ts";
import type { WorkspaceTab } from "../tabs/model/WorkspaceTabsState.ts";
import { PAGE_GLYPHS } from "./pageGlyphs.ts";
import { isPageKind, workspacePageRegistry } from "./workspacePageRegistry.ts";

interface TabIconProps {
  tab: WorkspaceTab;
  className?: string;
  weight?: IconWeight;
}

/** The image of the tab's menu item while that loads, else its own glyph or its kind's. */
export function TabIcon({ tab, className, weight }: TabIconProps) {
  const [failedAddress, setFailedAddress] = useState<string>();
  const address = tabBusinessMenuIcon(tab);
  const classes = cn("size-3.5 shrink-0 object-contain", className);
  if (address && address !== failedAddress) {
    return (
      <img
        aria-hidden
        alt=""
        src={address}
        draggable={false}
        className={classes}
        onError={() => setFailedAddress(address)}
      />
    );
  }
  const glyphs: Record<string, Icon> = PAGE_GLYPHS;
  const Glyph =
    glyphs[tab.icon ?? ""] ?? PAGE_GLYPHS[isPageKind(tab.kind) ? workspacePageRegistry[tab.kind].icon : "help"];
  return <Glyph aria-hidden weight={weight} className={classes} />;
}

function tabBusinessMenuIcon({ payload }: WorkspaceTab): string | null {
  const menuIcon: unknown = Object(payload).businessAccess?.menuIcon;
  return typeof menuIcon === "string" ? menuIcon : null;
}

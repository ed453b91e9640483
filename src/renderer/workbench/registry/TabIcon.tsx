/*
 * Picks and draws the icon of a tab. The glyph is worked out first and handed to
 * `ImageWithFallback` as the fallback, beside the menu icon from the tab's payload, or null when
 * there is none.
 */
import type { Icon, IconWeight } from "@phosphor-icons/react";
import { cn } from "../../ui-kit/cn.ts";
import { ImageWithFallback } from "../../ui-kit/display/ImageWithFallback.tsx";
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
  const classes = cn("size-3.5 shrink-0 object-contain", className);
  // Widened so that any text in `tab.icon` can be looked up. A miss leads on to the glyph of the
  // kind, and a kind outside the registry gets "help".
  const glyphs: Record<string, Icon> = PAGE_GLYPHS;
  const Glyph =
    glyphs[tab.icon ?? ""] ?? PAGE_GLYPHS[isPageKind(tab.kind) ? workspacePageRegistry[tab.kind].icon : "help"];
  const glyph = <Glyph aria-hidden weight={weight} className={classes} />;
  return <ImageWithFallback aria-hidden src={tabBusinessMenuIcon(tab)} fallback={glyph} className={classes} />;
}

function tabBusinessMenuIcon({ payload }: WorkspaceTab): string | null {
  // `Object` turns a null or undefined payload into an empty object, so that reading from it
  // doesn't throw.
  const menuIcon: unknown = Object(payload).businessAccess?.menuIcon;
  return typeof menuIcon === "string" ? menuIcon : null;
}

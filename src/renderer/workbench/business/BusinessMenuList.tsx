/*
 * Draws the top level of an application's menu tree. A node with a routing path is a leaf, and a
 * click opens its page; a node without one is a branch, whose children appear in a panel beside
 * the navigation. `useSubmenu` holds the id of the open branch, and the props it returns connect
 * the branch buttons and the panel to that state.
 */
import { CaretRightIcon } from "@phosphor-icons/react/CaretRight";
import { type ComponentProps, Fragment } from "react";
import { cn } from "../../ui-kit/cn.ts";
import { WINDOW_CHROME_HEIGHT } from "../frame/chrome/WorkbenchWindowChrome.tsx";
import { workbenchLayoutMetrics as metrics } from "../layout/workbenchLayoutMetrics.ts";
import { NAV_ROW } from "../navigation/railLook.ts";
import { BusinessSubmenu } from "./BusinessSubmenu.tsx";
import type { BusinessMenuNode, NormalizedBusinessApp } from "./businessMenus.ts";
import { MenuIcon } from "./MenuIcon.tsx";
import { openBusinessLeaf } from "./openBusinessLeaf.ts";
import { useSubmenu } from "./useSubmenu.ts";

interface BusinessMenuListProps {
  app: NormalizedBusinessApp;
  collapsed: boolean;
  isMac: boolean;
}

/** An open panel stands right behind its branch in the document, and so in the order of the Tab key. */
export function BusinessMenuList({ app, collapsed, isMac }: BusinessMenuListProps) {
  // One id serves the whole list, so opening another branch replaces the panel that was open.
  const { openId, branchProps, panelProps } = useSubmenu();
  // The panel is fixed to the window and not to its branch, so it needs the navigation's current
  // width to begin at its edge. On macOS it starts at the very top, elsewhere below the window
  // chrome.
  const panelPlace = {
    top: isMac ? 0 : WINDOW_CHROME_HEIGHT,
    left: collapsed ? metrics.navigationCollapsedWidth : metrics.navigationExpandedWidth,
  };
  return app.resourceTree.map((node) => {
    const item = { node, collapsed };
    // Also narrows the type: inside, `node` is a leaf that can be opened, and after it a branch
    // that a submenu accepts. The test is for null, not for a falsy path.
    if (node.routingPath !== null) {
      return <BusinessMenuItem key={node.id} {...item} onClick={() => openBusinessLeaf(app, node)} />;
    }
    // The button's `aria-controls` and the panel's `id` must be this same string, or assistive
    // technology can't link the two.
    const panelId = `business-overlay-${node.id}`;
    const isOpen = node.id === openId;
    return (
      <Fragment key={node.id}>
        <BusinessMenuItem {...item} aria-controls={panelId} aria-expanded={isOpen} {...branchProps(node.id)} />
        {isOpen && (
          <BusinessSubmenu
            id={panelId}
            branch={node}
            style={panelPlace}
            onChoose={(leaf, menuIcon) => openBusinessLeaf(app, leaf, menuIcon)}
            {...panelProps}
          />
        )}
      </Fragment>
    );
  });
}

/**
 * Serves leaves and branches alike. The caller's props are spread last, so they bring the click
 * handler and the ARIA state, and would win over an attribute set here. Only a leaf has its name
 * as `title`, and only a branch in the expanded navigation has a caret.
 */
function BusinessMenuItem({
  node,
  collapsed,
  ...props
}: ComponentProps<"button"> & { node: BusinessMenuNode; collapsed: boolean }) {
  const shape = collapsed ? "size-12 flex-col justify-center gap-1 px-0.5 text-2xs" : "h-8";
  return (
    <button
      type="button"
      title={node.routingPath === null ? undefined : node.name}
      data-business-menu={node.code}
      className={cn(NAV_ROW, shape, "aria-expanded:bg-gray-100 aria-expanded:text-foreground")}
      {...props}
    >
      <MenuIcon icon={node.icon} />
      <span className={cn("truncate", collapsed ? "max-w-full" : "flex-1")}>{node.name}</span>
      {!collapsed && node.routingPath === null && (
        <CaretRightIcon size={12} weight="bold" className="shrink-0 text-gray-500" />
      )}
    </button>
  );
}

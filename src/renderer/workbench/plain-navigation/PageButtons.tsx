/*
 * Lists the main pages as buttons, each of which opens its page through `openWorkspaceTarget`.
 * Glyphs and labels are looked up by kind.
 */
import { useTranslation } from "../../i18n/useTranslation.ts";
import { openWorkspaceTarget } from "../open/openWorkspaceTarget.ts";
import { PAGE_GLYPHS } from "../registry/pageGlyphs.ts";
import { workspaceNavigationRegistry } from "../registry/workspaceNavigationRegistry.ts";
import { NavigationButton } from "./NavigationButton.tsx";

/**
 * This is also the order on screen. Each kind must open without parameters, as the click passes
 * the kind alone.
 */
const KINDS = ["home", "browser", "inbox", "analysis", "schedule", "skills", "appstore", "settings"] as const;

/**
 * The schedule page has other names for its label and its `data-nav-item`, so it is told apart
 * twice below.
 */
export function PageButtons() {
  const { t } = useTranslation("common");
  return (
    <div className="flex min-h-0 flex-col gap-0.5 overflow-y-auto p-2 pt-[3px]">
      {KINDS.map((kind) => (
        <NavigationButton
          key={kind}
          data-nav-item={kind === "schedule" ? "scheduled-tasks" : kind}
          Icon={PAGE_GLYPHS[kind]}
          label={t(kind === "schedule" ? "scheduledTasks" : workspaceNavigationRegistry[kind].labelKey)}
          onClick={() => openWorkspaceTarget({ kind })}
        />
      ))}
    </div>
  );
}

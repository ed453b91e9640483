/*
 * Draws the window's own close, minimize and full-screen buttons from a table, and sends each
 * click to the function of the same name in `window.desktopAPI.windowControls`. Hovering or
 * focusing one button shows the glyphs of the whole group.
 */
import { ArrowsOutSimpleIcon } from "@phosphor-icons/react/ArrowsOutSimple";
import { MinusIcon } from "@phosphor-icons/react/Minus";
import { XIcon } from "@phosphor-icons/react/X";
import { useTranslation } from "../../../i18n/useTranslation.ts";

/**
 * The buttons appear in this order. `as const` keeps `action` and `label` as literal types, so
 * that a misspelt name can be caught when it is used as a key.
 */
const CONTROLS = [
  { action: "close", label: "closeWindow", color: "#fb2c36", Glyph: XIcon },
  { action: "minimize", label: "minimizeWindow", color: "#f0b100", Glyph: MinusIcon },
  { action: "toggleFullScreen", label: "toggleFullScreen", color: "#00c950", Glyph: ArrowsOutSimpleIcon },
] as const;

/** The three round buttons of a macOS window. */
export function WindowControls() {
  const { t } = useTranslation("common");
  return (
    <div className="group flex gap-2 [app-region:no-drag]">
      {CONTROLS.map(({ action, label, color, Glyph }) => (
        <button
          key={action}
          type="button"
          aria-label={t(label)}
          className="focus-ring grid size-3 place-items-center rounded-full text-foreground/70"
          style={{ backgroundColor: color }}
          onClick={() => window.desktopAPI.windowControls[action]()}
        >
          <Glyph size={8} weight="bold" className="invisible group-focus-within:visible group-hover:visible" />
        </button>
      ))}
    </div>
  );
}

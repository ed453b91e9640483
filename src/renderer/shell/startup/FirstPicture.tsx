import { AppFrame } from "./AppFrame.tsx";
import { BusyNotice } from "./BusyNotice.tsx";

/** The starting screen before any script has run. The build writes it into the page, which can't know the language yet. */
export function FirstPicture() {
  return (
    <AppFrame>
      {/* The line's height. Any text, even a space, would have the browser look for a font before it paints. */}
      <BusyNotice text={<span className="h-lh" />} />
    </AppFrame>
  );
}

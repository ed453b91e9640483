import { AppFrame } from "./AppFrame.tsx";
import { BusyNotice } from "./BusyNotice.tsx";

/** The starting screen before any script has run. The build writes it into the page, which can't know the language yet. */
export function FirstPicture() {
  return (
    <AppFrame>
      <BusyNotice text={"\u00a0"} />
    </AppFrame>
  );
}

/*
 * Covers the window while the company switch store holds a start time. `useIsShown` turns that
 * time into one boolean, and the component derives its classes, `aria-hidden` and the
 * `coverWindow` ref from it. The elements stay mounted while hidden, so that the fade can run both
 * ways.
 */
import { useEffect, useState } from "react";
import { useTranslation } from "../../i18n/useTranslation.ts";
import { cn } from "../../ui-kit/cn.ts";
import { coverWindow } from "../../ui-kit/feedback/covers.ts";
import { useCompanySwitchStore } from "../state/useCompanySwitchStore.ts";
import { BusyNotice } from "./BusyNotice.tsx";

/** Covers the workspace during a company switch. The navigation stays in view, but can't be used. */
export function CompanySwitchBlocker({ delayMs = 160, minVisibleMs = 400, fadeMs = 200 }) {
  const { t } = useTranslation("common");
  const shown = useIsShown(delayMs, minVisibleMs);
  return (
    <div
      ref={shown ? coverWindow : undefined}
      data-cover
      data-slot="company-switch-blocker"
      aria-hidden={!shown}
      className={cn("fixed inset-0 z-mask", !shown && "pointer-events-none")}
      onContextMenu={(event) => event.preventDefault()}
    >
      <div
        className={cn(
          "absolute inset-y-0 right-0 left-(--korvane-nav-column-width,0px) grid place-items-center bg-background transition-[opacity,visibility]",
          !shown && "invisible opacity-0",
        )}
        style={{ transitionDuration: `${fadeMs}ms` }}
      >
        <BusyNotice text={t("switchingCompany")} spinning={shown} />
      </div>
    </div>
  );
}

/** A quick switch shows nothing; once shown, the blocker stays long enough not to flicker. */
function useIsShown(delayMs: number, minVisibleMs: number): boolean {
  const startedAt = useCompanySwitchStore((store) => store.switchingStartedAt);
  // Mounted in the middle of a switch, the blocker may be due already: 300 ms after the start, a
  // delay of 160 has passed, and it shows from the first render.
  const [shownAt, setShownAt] = useState(() =>
    startedAt !== null && Date.now() - startedAt >= delayMs ? Date.now() : null,
  );

  useEffect(() => {
    let timer: ReturnType<typeof setTimeout> | undefined;
    if (startedAt !== null && shownAt === null) {
      // Counts from the start of the switch, not from this effect: 100 ms in, a delay of 160
      // leaves 60.
      timer = setTimeout(() => setShownAt(Date.now()), startedAt + delayMs - Date.now());
    } else if (startedAt === null && shownAt !== null) {
      // If the switch ends 150 ms after the blocker appeared, a minimum of 400 keeps it for 250
      // more. A negative rest fires without a wait.
      timer = setTimeout(() => setShownAt(null), shownAt + minVisibleMs - Date.now());
    }
    // Cancels a planned showing when the switch ends first, and a planned hiding when a new switch
    // begins, so the blocker then just stays.
    return () => clearTimeout(timer);
  }, [startedAt, shownAt, delayMs, minVisibleMs]);

  return shownAt !== null;
}

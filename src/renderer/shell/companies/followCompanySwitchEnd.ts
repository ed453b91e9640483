import { translate } from "../../i18n/i18n.ts";
import { useAppStateStore } from "../state/useAppStateStore.ts";
import { useCompanySwitchStore } from "../state/useCompanySwitchStore.ts";

/** Ends the page's switch once the new company is usable, or once the screen beneath the blocker has to say why not. */
export function followCompanySwitchEnd(): () => void {
  return useAppStateStore.subscribe(({ appState: { session, access, contextReady } }) => {
    const { switchingTargetCompanyId: target, finishSwitch, failSwitch } = useCompanySwitchStore.getState();
    if (target === null) return;
    const hasArrived = session.companyId === target;
    if (hasArrived && access.status === "ready" && contextReady) finishSwitch();
    else if (!session.authenticated || (hasArrived && access.status === "error")) {
      failSwitch(translate("switchCompanyFailed"));
    }
  });
}

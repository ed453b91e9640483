/*
 * Shows the switch dialog for the request in the switch store and passes its buttons on to the
 * functions that move that request along.
 */
import { useEffect } from "react";
import { onDidChangeAppState } from "../state/useAppStateStore.ts";
import { cancelCompanySwitch, confirmCompanySwitch, useSwitchRequestStore } from "./companySwitch.ts";
import { SwitchDialog } from "./SwitchDialog.tsx";

/** The question of `requestCompanySwitch`. */
export function CompanySwitchConfirmation() {
  const request = useSwitchRequestStore();
  // The question was asked of one session, and goes with it.
  useEffect(() => onDidChangeAppState(({ session }) => session, cancelCompanySwitch), []);
  // A "requested" pick has no question yet. A "confirmed" one keeps the dialog up, now busy, until
  // the main process has answered.
  if (request.status !== "asking" && request.status !== "confirmed") return null;
  return (
    <SwitchDialog
      kind="company"
      companyName={request.companyName}
      isSwitching={request.status === "confirmed"}
      onConfirm={confirmCompanySwitch}
      onCancel={cancelCompanySwitch}
    />
  );
}

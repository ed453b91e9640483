import { cancelCompanySwitch, confirmCompanySwitch, useSwitchRequestStore } from "./companySwitch.ts";
import { SwitchDialog } from "./SwitchDialog.tsx";

/** The question of `requestCompanySwitch`. */
export function CompanySwitchConfirmation() {
  const request = useSwitchRequestStore();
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

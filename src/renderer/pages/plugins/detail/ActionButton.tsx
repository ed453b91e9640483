import { useState } from "react";
import { Button, type ButtonProps } from "../../../ui-kit/controls/Button.tsx";

interface ActionButtonProps extends Omit<ButtonProps, "onClick" | "loading"> {
  /** Never rejects. */
  act(): Promise<unknown>;
}

/** Is busy, and takes no second press, until its action is through. */
export function ActionButton({ act, ...props }: ActionButtonProps) {
  const [isBusy, setBusy] = useState(false);

  async function press() {
    setBusy(true);
    await act();
    setBusy(false);
  }

  return <Button {...props} loading={isBusy} onClick={press} />;
}

import { type MouseEvent, useState } from "react";
import { Button, type ButtonProps } from "../../../ui-kit/controls/Button.tsx";
import { isRepeatedClick } from "../../../ui-kit/repeatedClicks.ts";

interface ActionButtonProps extends Omit<ButtonProps, "onClick" | "loading"> {
  /** Never rejects. */
  act(): Promise<unknown>;
}

/**
 * Is busy, and takes no second press, until its action is through. Often what undoes that stands in its place then: a double
 * click doesn't mean it.
 */
export function ActionButton({ act, ...props }: ActionButtonProps) {
  const [isBusy, setBusy] = useState(false);

  async function press(click: MouseEvent) {
    if (isRepeatedClick(click)) return;
    setBusy(true);
    await act();
    setBusy(false);
  }

  return <Button {...props} loading={isBusy} onClick={press} />;
}

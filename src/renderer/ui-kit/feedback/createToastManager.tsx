/*
 * Builds the functions that show toasts from outside React's tree. Each call mounts a
 * `ToastMessage` of its own in the container, and its `dismiss` serves both the toast's timer and
 * the caller.
 */
import { mountDetached } from "../mountDetached.ts";
import type { Status } from "./status.ts";
import { ToastMessage, type ToastProps } from "./ToastMessage.tsx";

/** A title, or the properties of the toast. */
export type ToastRequest = string | Omit<ToastProps, "portal">;

/** Each method shows one toast and returns the function that dismisses it. */
export type ToastManager = Record<Status, (request: ToastRequest) => () => void>;

export function createToastManager(
  getContainer: () => HTMLElement | null | undefined,
  onToastRemoved: (container: HTMLElement) => void,
): ToastManager {
  const show = (variant: Status) => (request: ToastRequest) => {
    const container = typeof document === "undefined" ? undefined : getContainer();
    if (!container) return () => {};
    const props: ToastProps = typeof request === "string" ? { title: request } : request;

    // The timer and the caller may both dismiss; the flag lets `onClose` and the unmounting happen
    // once.
    let dismissed = false;
    const dismiss = () => {
      if (dismissed) return;
      dismissed = true;
      // Even if `onClose` throws, the toast goes and its container can be cleared away.
      try {
        props.onClose?.();
      } finally {
        unmount();
        onToastRemoved(container);
      }
    };
    // A `variant` in the request wins over the method's, but `onClose` and `portal` can't be
    // replaced.
    const unmount = mountDetached(
      container,
      <ToastMessage open variant={variant} {...props} onClose={dismiss} portal={false} />,
    );
    return dismiss;
  };
  return { success: show("success"), error: show("error"), warning: show("warning"), info: show("info") };
}

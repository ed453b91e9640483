/*
 * Draws a toast that hides itself after its duration. `ToastMessage` mounts `OpenToast` while
 * `open` is true, and `OpenToast` holds the timer and the expired state. It draws into the shared
 * container or, with `portal` false, in place, as the toast manager has it.
 */
import { type ComponentProps, type ReactNode, useEffect, useState } from "react";
import { createPortal } from "react-dom";
import { cn } from "../cn.ts";
import { hasContent } from "../hasContent.ts";
import { useLatest } from "../useLatest.ts";
import { StatusIcon } from "./StatusIcon.tsx";
import { announcement, STATUS_COLORS, type Status } from "./status.ts";
import { getToastContainer } from "./toastContainer.ts";

export interface ToastProps extends Omit<ComponentProps<"div">, "title" | "children"> {
  open?: boolean;
  variant?: Status;
  title?: ReactNode;
  description?: ReactNode;
  /** Milliseconds until the toast hides itself; with 0 it stays. */
  duration?: number;
  /** Called when the time is up, not when `open` turns false. */
  onClose?: () => void;
  /** False draws the toast in place instead of at the top of the window. */
  portal?: boolean;
}

const DEFAULT_DURATION_MS = 3000;

/**
 * Closing unmounts `OpenToast` and drops its state, so opening again starts with the full
 * duration.
 */
export function ToastMessage({ open = false, ...props }: ToastProps) {
  return open && <OpenToast {...props} />;
}

function OpenToast({
  variant = "info",
  title,
  description,
  duration = DEFAULT_DURATION_MS,
  onClose,
  portal = true,
  className,
  ...props
}: Omit<ToastProps, "open">) {
  const [expired, setExpired] = useState(false);
  // Read when the timer fires, so a new `onClose` on a later render doesn't restart the time:
  // replaced after 2000 of 3000 ms, the new one is called 1000 ms later.
  const latestOnClose = useLatest(onClose);

  useEffect(() => {
    if (expired || duration === 0) return;
    const timer = setTimeout(() => {
      // The toast hides even if the parent leaves `open` true; it must turn false and true again
      // to show another.
      setExpired(true);
      latestOnClose.current?.();
    }, duration);
    // Unmounting cancels the timer, which is why turning `open` false doesn't call `onClose`.
    return () => clearTimeout(timer);
  }, [expired, duration, latestOnClose]);

  if (expired) return null;
  const { text, tint } = STATUS_COLORS[variant];
  const message = (
    <div
      data-slot="toast"
      {...announcement(variant === "error" || variant === "warning")}
      className={cn(
        "pointer-events-auto flex w-fit max-w-130 animate-toast gap-2.5 rounded-lg px-4 py-3 text-sm shadow-md motion-reduce:animate-none",
        !hasContent(description) && "items-center",
        text,
        tint,
        className,
      )}
      {...props}
    >
      <StatusIcon status={variant} />
      <div className="wrap-anywhere flex min-w-0 flex-col gap-1">
        {hasContent(title) && (
          <div className={cn("whitespace-pre-wrap", variant === "error" ? "font-medium" : "font-semibold")}>
            {title}
          </div>
        )}
        {hasContent(description) && <div className="whitespace-pre-line">{description}</div>}
      </div>
    </div>
  );
  if (!portal) return message;
  const container = getToastContainer();
  // Without a document there is no container, and nothing is drawn.
  return container && createPortal(message, container);
}

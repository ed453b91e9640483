/*
 * Renders a normal anchor and takes over only plain clicks on `app:` addresses, which it hands to
 * the shell navigator. Other clicks keep the browser's behaviour.
 */
import type { ComponentProps, MouseEvent } from "react";
import { shellNavigator } from "./shellNavigator.ts";

/** An anchor that opens `app:` addresses inside the window. */
export function AppLink({ href, onClick, ...props }: ComponentProps<"a">) {
  function open(event: MouseEvent<HTMLAnchorElement>) {
    // The caller's handler goes first, so that its `preventDefault` is seen by `isPlainClick` and
    // stops the navigation too.
    onClick?.(event);
    const staysHere = (!props.target || props.target === "_self") && !event.currentTarget.hasAttribute("download");
    if (!href || !/^app:/i.test(href) || !isPlainClick(event) || !staysHere) return;
    event.preventDefault();
    void shellNavigator.openEntry({ source: "internal-link", href });
  }
  return <a href={href} onClick={open} {...props} />;
}

function isPlainClick({ defaultPrevented, button, metaKey, ctrlKey, shiftKey, altKey }: MouseEvent): boolean {
  return !defaultPrevented && button === 0 && !(metaKey || ctrlKey || shiftKey || altKey);
}

import { type ComponentProps, type MouseEvent, useState } from "react";
import type { ExtraProps } from "streamdown";
import { ExternalLinkDialog } from "./ExternalLinkDialog.tsx";

/** What the renderer puts in place of an address that is still streaming. */
const INCOMPLETE_ADDRESS = "streamdown:incomplete-link";

/** The notes of other texts on the page may have the same id, so the search goes outwards from the link. */
function showPlace(link: Element, id: string): void {
  let around: Element | null = link;
  let place: Element | null = null;
  while (around && !place) {
    place = around.querySelector(`[id=${JSON.stringify(id)}]`);
    around = around.parentElement;
  }
  place?.scrollIntoView({ block: "nearest" });
}

/** A link that asks before it opens, and never moves the window. Its own `onClick` can take the click by preventing it. */
export function MarkdownLink({ node: _node, href, className, onClick, ...props }: ComponentProps<"a"> & ExtraProps) {
  const [isAsking, setIsAsking] = useState(false);
  const isIncomplete = href === INCOMPLETE_ADDRESS;

  function ask(event: MouseEvent<HTMLAnchorElement>) {
    onClick?.(event);
    if (event.defaultPrevented) return;
    event.preventDefault();
    if (href?.startsWith("#")) showPlace(event.currentTarget, href.slice(1));
    else if (href && !isIncomplete) setIsAsking(true);
  }

  return (
    <>
      <a
        {...props}
        href={href || undefined}
        target="_blank"
        rel="noreferrer"
        data-incomplete={isIncomplete || undefined}
        className={className ?? "wrap-anywhere focus-ring rounded-sm text-primary underline"}
        onClick={ask}
        // The middle button would open the link unasked.
        onAuxClick={(event) => event.button === 1 && ask(event)}
      />
      {isAsking && href && <ExternalLinkDialog url={href} onClose={() => setIsAsking(false)} />}
    </>
  );
}

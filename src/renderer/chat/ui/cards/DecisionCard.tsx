import { type ReactNode, useEffect, useId, useLayoutEffect, useRef } from "react";
import { isOnControl } from "../../../ui-kit/cursorInText.ts";
import { isFieldInUse, isFocusFree } from "../../../ui-kit/fieldInUse.ts";

interface DecisionCardProps {
  /** Changes when the card shows something else; the control that had the focus may be gone then. */
  page?: string | number;
  caption?: ReactNode;
  /** Small controls beside the caption. */
  tools?: ReactNode;
  heading: string;
  description?: ReactNode;
  /** Scrolls, with the heading, when the card would grow too high. */
  children?: ReactNode;
  footer: ReactNode;
}

/** The white card with the pennant: the one place where the agent waits for a person. */
export function DecisionCard(props: DecisionCardProps) {
  const { page, caption, tools, heading, description, children, footer } = props;
  const headingId = useId();
  const card = useRef<HTMLElement>(null);

  // biome-ignore lint/correctness/useExhaustiveDependencies: every new page may hold half an answer
  useEffect(() => {
    const texts = [...(card.current?.querySelectorAll("textarea") ?? [])];
    for (const text of texts) text.setSelectionRange(text.value.length, text.value.length);
    // Or the card itself, never one of its buttons: a key meant for the message must not decide anything.
    const begun = texts.find((text) => text.value || text.matches("[data-own-answer]"));
    if (isFocusFree() || document.activeElement === card.current)
      (begun ?? card.current)?.focus({ preventScroll: true });
  }, [page]);

  const body = useRef<HTMLDivElement>(null);
  // biome-ignore lint/correctness/useExhaustiveDependencies: every new page is read from its beginning
  useLayoutEffect(() => void body.current?.scrollTo({ top: 0 }), [page]);

  return (
    <section
      ref={card}
      tabIndex={-1}
      aria-labelledby={headingId}
      data-slot="decision-card"
      className="surface-sheet relative mb-1 flex max-h-160 min-h-0 animate-settle flex-col rounded-lg text-sm shadow-signal outline-none"
      onMouseDown={(press) => {
        // A button that was clicked doesn't take the focus, or the next space would press it again.
        if (!isOnControl(press)) return;
        press.preventDefault();
        if (!isFieldInUse()) card.current?.focus({ preventScroll: true });
      }}
    >
      <svg aria-hidden="true" className="absolute top-4 left-0 text-signal" width="22" height="16" fill="currentColor">
        <path d="M0 0h22l-5 8 5 8H0z" />
      </svg>
      <div className="flex shrink-0 items-start gap-1 pt-2.5 pr-3 pl-8">
        <p className="wrap-anywhere max-h-19 min-h-7 min-w-0 flex-1 overflow-y-auto whitespace-pre-line py-1.5 font-medium text-signal-foreground text-xs">
          {caption}
        </p>
        {tools}
      </div>
      <div ref={body} className="wrap-anywhere min-h-0 overflow-y-auto [container-type:scroll-state]">
        <div aria-live="polite" className="whitespace-pre-line pr-4 pl-8">
          <h3 id={headingId} className="text-balance font-semibold text-base">
            {heading}
          </h3>
          {description && <p className="mt-1 text-muted-foreground">{description}</p>}
        </div>
        {children}
      </div>
      <footer className="flex shrink-0 flex-wrap items-center justify-end gap-2 pt-2 pr-4 pb-4 pl-8">{footer}</footer>
    </section>
  );
}

/*
 * Draws a trail of places as an ordered list inside a labelled `nav`. The trail hands its
 * separator down through a context, so separators placed anywhere inside it can pick it up without
 * a prop.
 */
import { CaretRightIcon } from "@phosphor-icons/react/CaretRight";
import { DotsThreeIcon } from "@phosphor-icons/react/DotsThree";
import { type ComponentProps, createContext, type MouseEventHandler, type ReactNode, use } from "react";
import { cn } from "../cn.ts";
import { Button, type ButtonProps } from "../controls/Button.tsx";
import { useKitTexts } from "../KitTextsProvider.tsx";

export interface BreadcrumbProps extends ComponentProps<"nav"> {
  size?: "md" | "sm";
  /** The content of every `BreadcrumbSeparator` that has none of its own. */
  separator?: ReactNode;
}

/**
 * The list item's own `onClick` is left out because the handler goes to the element inside it,
 * which may be a span, a link or a button.
 */
export interface BreadcrumbItemProps extends Omit<ComponentProps<"li">, "onClick"> {
  href?: string;
  current?: boolean;
  onClick?: MouseEventHandler<HTMLElement>;
}

/**
 * Undefined outside a trail, or in one without `separator`; the caret is drawn then.
 */
const DefaultSeparator = createContext<ReactNode>(undefined);

export function Breadcrumb({ size = "md", separator, children, ...props }: BreadcrumbProps) {
  const texts = useKitTexts();
  return (
    <nav aria-label={texts.breadcrumb} {...props}>
      <ol
        className={cn(
          "flex min-w-0 items-center text-muted-foreground",
          size === "sm" ? "gap-1.5 text-xs" : "gap-2 text-sm",
        )}
      >
        <DefaultSeparator value={separator}>{children}</DefaultSeparator>
      </ol>
    </nav>
  );
}

export function BreadcrumbItem({ href, current = false, onClick, className, children, ...props }: BreadcrumbItemProps) {
  const contentProps = {
    "aria-current": current ? "page" : undefined,
    className: cn("focus-ring truncate rounded-sm", current ? "font-medium text-foreground" : "hover:text-foreground"),
    onClick,
    children,
  } as const;

  let content = <span {...contentProps} />;
  // `href` is checked first, so an item with both `href` and `onClick` is a link that also calls
  // the handler. A current item without `href` stays a span, never a button.
  if (href !== undefined) content = <a href={href} {...contentProps} />;
  else if (onClick && !current)
    content = <button type="button" {...contentProps} className={cn(contentProps.className, "cursor-pointer")} />;

  return (
    <li className={cn("flex min-w-0 items-center", className)} {...props}>
      {content}
    </li>
  );
}

export function BreadcrumbSeparator({ className, children, ...props }: ComponentProps<"li">) {
  const separator = use(DefaultSeparator);
  // Own children win over the trail's separator, and the caret comes last. `??` skips just null
  // and undefined, so a separator of 0 is still drawn.
  return (
    <li aria-hidden className={cn("flex shrink-0", className)} {...props}>
      {children ?? separator ?? <CaretRightIcon size={15} />}
    </li>
  );
}

/**
 * `className` and the other props reach the button, not the list item around it.
 */
export function BreadcrumbEllipsis({ className, ...props }: ButtonProps) {
  const texts = useKitTexts();
  return (
    <li className="flex">
      <Button
        variant="ghost"
        size="icon"
        aria-label={texts.showMoreItems}
        className={cn("size-9 text-muted-foreground", className)}
        {...props}
      >
        <DotsThreeIcon size={16} weight="bold" />
      </Button>
    </li>
  );
}

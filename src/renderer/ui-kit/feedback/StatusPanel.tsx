import type { ComponentProps, ReactNode } from "react";
import { cn } from "../cn.ts";
import { hasContent } from "../hasContent.ts";

export interface StatusPanelProps extends Omit<ComponentProps<"div">, "title"> {
  /** Drawn 28 px and grey; a failure gives its icon `text-destructive`. */
  icon?: ReactNode;
  title?: ReactNode;
  description?: ReactNode;
  /** The next step: small buttons. */
  children?: ReactNode;
}

/** Stands where content is missing or has failed: what is the matter, one sentence, and the next step. */
export function StatusPanel({ icon, title, description, className, children, ...props }: StatusPanelProps) {
  return (
    <div
      data-slot="status-panel"
      className={cn(
        "wrap-anywhere flex flex-col items-center justify-center gap-1 px-6 py-8 text-center text-sm",
        className,
      )}
      {...props}
    >
      {hasContent(icon) && (
        <div aria-hidden className="mb-2 text-gray-500 *:size-7">
          {icon}
        </div>
      )}
      {hasContent(title) && <h2 className="font-semibold">{title}</h2>}
      {hasContent(description) && <div className="max-w-md text-balance text-muted-foreground">{description}</div>}
      {hasContent(children) && <div className="mt-3 flex flex-wrap justify-center gap-2">{children}</div>}
    </div>
  );
}

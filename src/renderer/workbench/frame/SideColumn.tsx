import { type ReactNode, useEffect, useRef } from "react";
import { cn } from "../../ui-kit/cn.ts";

interface SideColumnProps {
  label: string;
  /** 0 hides the column. */
  width: number;
  minWidth: number;
  className?: string;
  children: ReactNode;
}

/** Hidden, its content stays mounted at the width it had: no line breaks anew, so a reader keeps their place. */
export function SideColumn({ label, width, minWidth, className, children }: SideColumnProps) {
  const visible = width > 0;
  const lastWidth = useRef(minWidth);
  useEffect(() => {
    if (visible) lastWidth.current = width;
  });
  return (
    <section
      aria-label={label}
      aria-hidden={!visible}
      inert={!visible}
      data-visible={visible}
      className="min-w-0 overflow-clip"
    >
      <div className={cn("h-full", !visible && "invisible", className)} style={{ width: width || lastWidth.current }}>
        {children}
      </div>
    </section>
  );
}

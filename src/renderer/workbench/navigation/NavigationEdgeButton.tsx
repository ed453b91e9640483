import { IconButton, type IconButtonProps } from "../../ui-kit/controls/IconButton.tsx";

/** Rides on the navigation column's right edge. It is fixed to the window, because the column clips its content. */
export function NavigationEdgeButton(props: Pick<IconButtonProps, "label" | "onClick" | "children">) {
  return (
    <IconButton
      variant="outline"
      tooltipPlacement="right"
      className="fixed top-1/2 left-(--korvane-nav-column-width) z-10 size-5.5 -translate-1/2 rounded-full text-gray-600"
      {...props}
    />
  );
}

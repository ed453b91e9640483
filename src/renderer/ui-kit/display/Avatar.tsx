/*
 * Draws a round picture with a fallback, and a row of overlapping ones. `Avatar` leaves the choice
 * between image and fallback to `ImageWithFallback`; `AvatarGroup` clones its children to give
 * them a common size, and draws its counter as one more `Avatar`.
 */
import { Children, type ComponentProps, cloneElement, isValidElement, type ReactNode } from "react";
import { cn } from "../cn.ts";
import { ImageWithFallback } from "./ImageWithFallback.tsx";

export type AvatarSize = "xs" | "sm" | "md" | "lg" | "xl";

export interface AvatarProps extends ComponentProps<"span"> {
  src?: string | null;
  alt?: string;
  fallback?: ReactNode;
  size?: AvatarSize;
  /**
   * Set as inline style, so they win over the size class; `style` can in turn override them.
   */
  width?: number | string;
  height?: number | string;
}

export interface AvatarGroupProps {
  children?: ReactNode;
  max?: number;
  size?: AvatarSize;
  className?: string;
}

/**
 * `counter` is the text size for the "+2" of a group.
 */
const SIZES = {
  xs: { avatar: "size-5 text-2xs", counter: "text-2xs" },
  sm: { avatar: "size-6 text-initials", counter: "text-initials" },
  md: { avatar: "size-8 text-sm", counter: "text-xs" },
  lg: { avatar: "size-10 text-base", counter: "text-sm" },
  xl: { avatar: "size-12 text-lg", counter: "text-base" },
};

export function Avatar({
  src,
  alt = "",
  fallback,
  size = "md",
  width,
  height,
  style,
  className,
  ...props
}: AvatarProps) {
  return (
    <span
      data-slot="avatar"
      className={cn(
        "inline-flex shrink-0 select-none items-center justify-center overflow-hidden rounded-full bg-gray-100 font-medium text-gray-700",
        SIZES[size].avatar,
        className,
      )}
      style={{ width, height, ...style }}
      {...props}
    >
      <ImageWithFallback src={src} alt={alt} fallback={fallback} className="size-full object-cover" />
    </span>
  );
}

export function AvatarGroup({ children, max, size = "md", className }: AvatarGroupProps) {
  // Text and empty children are dropped, so they don't add to the count. A fragment counts as one
  // element.
  const avatars = Children.toArray(children).filter((child) => isValidElement<AvatarProps>(child));
  // An undefined `max` makes `slice` keep them all.
  const shown = avatars.slice(0, max);
  const hiddenCount = avatars.length - shown.length;
  const edge = "border-2 border-background";
  // The group's `size` replaces each avatar's own, while its classes are kept. The border in the
  // background colour sets overlapping avatars apart.
  return (
    <div className={cn("flex items-center -space-x-2", className)}>
      {shown.map((avatar) => cloneElement(avatar, { size, className: cn(edge, avatar.props.className) }))}
      {hiddenCount > 0 && <Avatar size={size} fallback={`+${hiddenCount}`} className={cn(edge, SIZES[size].counter)} />}
    </div>
  );
}

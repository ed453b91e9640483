import { cn } from "../../ui-kit/cn.ts";
import { ImageWithFallback } from "../../ui-kit/display/ImageWithFallback.tsx";
import { CATEGORY_SWATCHES } from "./service/businessCategories.ts";

interface ApplicationIconProps {
  name: string;
  iconUrl: string | null;
  /** The colour of its category, for an application without a picture. */
  swatch?: number;
  /** Sets the size. */
  className?: string;
}

export function ApplicationIcon({ name, iconUrl, swatch = 0, className }: ApplicationIconProps) {
  const [initial = "?"] = name.trim();
  const shape = cn("size-10 shrink-0 rounded-md", className);
  const letter = (
    <span aria-hidden className={cn(shape, "grid place-items-center font-semibold", CATEGORY_SWATCHES[swatch])}>
      {initial.toUpperCase()}
    </span>
  );
  return <ImageWithFallback src={iconUrl?.trim()} fallback={letter} className={cn(shape, "object-cover")} />;
}

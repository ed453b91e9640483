/*
 * Draws a menu's picture at a fixed square size, and lets the caller decide whether a general
 * glyph of that size replaces a missing one.
 */
import { AppWindowIcon } from "@phosphor-icons/react/AppWindow";
import { ImageWithFallback } from "../../ui-kit/display/ImageWithFallback.tsx";

interface MenuIconProps {
  icon: string | null;
  size?: number;
  /** Whether a general glyph stands for a missing picture. */
  fallback?: boolean;
}

export function MenuIcon({ icon, size = 18, fallback = true }: MenuIconProps) {
  // False when no glyph is wanted, which React renders as nothing.
  const glyph = fallback && <AppWindowIcon size={size} className="shrink-0 text-gray-600" />;
  return (
    <ImageWithFallback
      src={icon}
      fallback={glyph}
      className="shrink-0 object-contain"
      style={{ width: size, height: size }}
    />
  );
}

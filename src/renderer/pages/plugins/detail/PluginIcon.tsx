/*
 * Shows the plugin's picture when its address starts with http or https, and otherwise passes
 * `null` so that the fallback is used.
 */
import type { PluginRecord } from "@korvane/protocol";
import { BirdIcon } from "@phosphor-icons/react/Bird";
import { ImageWithFallback } from "../../../ui-kit/display/ImageWithFallback.tsx";

/** Without a picture of its own: a lark for Lark, and two letters for any other. */
export function PluginIcon({ plugin: { name, displayName, icon } }: { plugin: PluginRecord }) {
  // Spreading splits by code point, so a character outside the basic plane isn't cut in half;
  // "Gmail" gives "GM".
  const initials = [...(displayName || name)].slice(0, 2).join("").toUpperCase();
  return (
    <span className="grid size-14 shrink-0 select-none place-items-center overflow-hidden rounded-lg bg-tag-cyan font-semibold text-lg text-tag-cyan-strong">
      <ImageWithFallback
        src={/^https?:\/\//i.test(icon) ? icon : null}
        alt={displayName || name}
        className="size-full object-cover"
        fallback={name === "lark" ? <BirdIcon aria-hidden size={32} weight="fill" /> : initials}
      />
    </span>
  );
}

/*
 * Draws a play icon, half as wide as its disc, over a dimmed layer that fills the nearest
 * positioned ancestor.
 */
import { PlayIcon } from "@phosphor-icons/react/Play";

/** Lies over a video's thumbnail. */
export function PlayMark({ size }: { size: number }) {
  return (
    <span className="absolute inset-0 grid place-items-center bg-black/15">
      <span
        className="grid place-items-center rounded-full bg-black/55 text-white"
        style={{ width: size, height: size }}
      >
        <PlayIcon aria-hidden size={size / 2} weight="fill" />
      </span>
    </span>
  );
}

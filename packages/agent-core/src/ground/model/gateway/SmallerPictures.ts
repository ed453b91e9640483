import { execFile } from "node:child_process";
import { promisify } from "node:util";

/** Models look at no more of a picture. */
const LONGEST_SIDE = 2000;
const MOST_KEPT = 20;

/** Photos come from cameras larger than model services take them. ffmpeg makes them smaller, as it does for previews. */
export class SmallerPictures {
  /** Each step of a turn sends the same ones again. */
  readonly #kept = new Map<string, Promise<Buffer | undefined>>();

  /** Nothing where ffmpeg is missing or can't read the file. */
  of(path: string, changedAt: number): Promise<Buffer | undefined> {
    const key = `${changedAt} ${path}`;
    const kept = this.#kept.get(key);
    if (kept) return kept;
    if (this.#kept.size >= MOST_KEPT) this.#kept.clear();
    const picture = shrink(path);
    this.#kept.set(key, picture);
    return picture;
  }
}

async function shrink(path: string): Promise<Buffer | undefined> {
  const scale = `scale='min(${LONGEST_SIDE},iw)':'min(${LONGEST_SIDE},ih)':force_original_aspect_ratio=decrease`;
  // The prefix keeps a file's name from being read as an option or protocol; the list keeps playlists off the network.
  const input = ["-v", "error", "-protocol_whitelist", "file,pipe", "-i", `file:${path}`];
  // WebP stays transparent: on a JPEG's black, dark writing beside a product would be gone.
  const output = ["-frames:v", "1", "-vf", scale, "-c:v", "libwebp", "-f", "image2pipe", "-"];
  const options = { encoding: "buffer", maxBuffer: 5 * 1024 * 1024, timeout: 20_000 } as const;
  const done = await promisify(execFile)("ffmpeg", [...input, ...output], options).catch(() => undefined);
  return done?.stdout.length ? done.stdout : undefined;
}

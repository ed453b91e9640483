import { readFileSync } from "node:fs";
import { resolve } from "node:path";
import type { Images } from "../api/images.ts";
import { Bitmap } from "./Bitmap.ts";
import type { Programs } from "./Programs.ts";

const THUMBNAIL_TIMEOUT_MS = 20_000;

/** Reads PNG files itself and leaves thumbnails of anything else to ffmpeg. */
export function createImages(programs: Programs): Images {
  return {
    fromFile(path) {
      try {
        return Bitmap.fromPng(readFileSync(path));
      } catch {
        return Bitmap.empty();
      }
    },
    fromBitmap: Bitmap.fromBgra,
    async thumbnail(path, maxWidth, maxHeight) {
      const scale = `scale='min(${maxWidth},iw)':'min(${maxHeight},ih)':force_original_aspect_ratio=decrease`;
      // The prefix keeps a file's name from being read as an option or protocol; the list keeps playlists off the network.
      const input = ["-protocol_whitelist", "file", "-i", `file:${resolve(path)}`];
      const output = ["-frames:v", "1", "-vf", scale, "-c:v", "png", "-f", "image2pipe", "-"];
      const { status, stdout, stderr } = await programs.run("ffmpeg", ["-v", "error", ...input, ...output], {
        timeoutMs: THUMBNAIL_TIMEOUT_MS,
      });
      if (status === 0 && stdout.length > 0) return Bitmap.fromPng(stdout);
      throw Object.assign(new Error(`No thumbnail could be made of ${path}. ${stderr}`), { code: "THUMBNAIL_FAILED" });
    },
  };
}

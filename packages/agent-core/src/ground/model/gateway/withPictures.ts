/*
 * Turns a chat history into the messages that a model request carries, with pictures as base64
 * data URLs inside the user's messages. picturesIn collects the paths in order, withPictures picks
 * those to show, and dataUrlOf reads each from disk. A picture that isn't picked or can't be read
 * becomes a line of text instead, so one unreadable file doesn't make the whole call fail.
 */
import { readFile, stat } from "node:fs/promises";
import { extname } from "node:path";
import type { HistoryMessage } from "./historyOf.ts";

const MOST_PICTURES = 10;
const LARGEST_BYTES = 5 * 1024 * 1024;
const TYPES: Record<string, string> = { png: "png", jpg: "jpeg", jpeg: "jpeg", gif: "gif", webp: "webp" };

export const picturesIn = (history: HistoryMessage[]) =>
  history.flatMap((message) => (message.role === "user" ? message.pictures : []));

/** The newest pictures go along, if the model takes any. Each of the others becomes a note. */
export function withPictures(history: HistoryMessage[], areTaken: boolean): Promise<object[]> {
  // With 12 pictures in the history, slice(-10) keeps the 3rd to the 12th.
  const shown = new Set(areTaken ? picturesIn(history).slice(-MOST_PICTURES) : []);
  return Promise.all(
    history.map(async (message) => {
      if (message.role !== "user") return message;
      const lines = [message.content];
      const images: object[] = [];
      for (const path of message.pictures) {
        const url = shown.has(path) ? await dataUrlOf(path) : undefined;
        if (url) images.push({ type: "image_url", image_url: { url } });
        else lines.push(`[You can't see the picture ${path}. Say so if it matters.]`);
      }
      const text = lines.join("\n");
      return { role: "user", content: images.length > 0 ? [{ type: "text", text }, ...images] : text };
    }),
  );
}

async function dataUrlOf(path: string): Promise<string | undefined> {
  const type = TYPES[extname(path).slice(1).toLowerCase()];
  try {
    const stats = await stat(path);
    // The size is known from stat, so a file above 5 MiB is turned down before it is loaded.
    if (!type || !stats.isFile() || stats.size > LARGEST_BYTES) return undefined;
    return `data:image/${type};base64,${await readFile(path, "base64")}`;
  } catch {
    // Moved or deleted since it was attached; the note says what matters.
    return undefined;
  }
}

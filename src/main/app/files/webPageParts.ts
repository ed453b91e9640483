import { stat } from "node:fs/promises";

/** By frame: the web page that it shows. */
const pages = new Map<string, string>();
/** By page: what it has asked for, itself included, and when each was last changed before that. */
const partsOf = new Map<string, Map<string, number>>();

/** Call this before the file is read. */
export async function notePart(path: string, frame: string, isPage: boolean): Promise<void> {
  if (isPage) pages.set(frame, path);
  const page = pages.get(frame);
  if (!page) return;
  const parts = partsOf.get(page) ?? new Map<string, number>();
  partsOf.set(page, parts);
  if (!parts.has(path)) parts.set(path, await lastChangeOf(path));
}

export const showsPage = (frame: string) => pages.has(frame);

/** 0 while all are as the page first found them: a chart that is made anew makes the page another one. */
export async function lastChangeOfParts(page: string): Promise<number> {
  const changes = Array.from(partsOf.get(page) ?? [], async ([path, before]) => {
    const last = await lastChangeOf(path);
    return last === before ? 0 : last;
  });
  return Math.max(0, ...(await Promise.all(changes)));
}

const lastChangeOf = async (path: string) => (await stat(path).catch(() => undefined))?.mtimeMs ?? 0;

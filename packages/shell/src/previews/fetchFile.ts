import { access, constants, type FileHandle, open, stat } from "node:fs/promises";
import { contentTypeOf } from "./contentTypeOf.ts";

const CHUNK_BYTES = 512 * 1024;

/** From `start` up to, but without, `end`. */
interface ByteRange {
  start: number;
  end: number;
}

/** Answers a request with a file, or with the range of it that the request names. */
export async function fetchFile(path: string, request: Request): Promise<Response> {
  let size: number;
  try {
    const stats = await stat(path);
    // Reading a pipe or a device could wait for ever.
    if (!stats.isFile()) return new Response(null, { status: 404 });
    await access(path, constants.R_OK);
    size = stats.size;
  } catch (error) {
    const { code } = error as NodeJS.ErrnoException;
    return new Response(null, { status: code === "EACCES" || code === "EPERM" ? 403 : 404 });
  }

  const headers = new Headers({ "accept-ranges": "bytes", "content-type": contentTypeOf(path) });
  const asked = parseRange(request.headers.get("range"), size);
  if (asked && asked.start >= asked.end) {
    headers.set("content-range", `bytes */${size}`);
    return new Response(null, { status: 416, headers });
  }
  const range = asked ?? { start: 0, end: size };
  headers.set("content-length", String(range.end - range.start));
  if (asked) headers.set("content-range", `bytes ${range.start}-${range.end - 1}/${size}`);
  return new Response(request.method === "HEAD" ? null : readRange(path, range), {
    status: asked ? 206 : 200,
    headers,
  });
}

/** Gives nothing for a malformed header or several ranges: HTTP lets us answer those with the whole file. */
function parseRange(header: string | null, size: number): ByteRange | undefined {
  const [, first, last] = /^bytes=(\d*)-(\d*)$/i.exec(header ?? "") ?? [];
  if (first) return { start: Number(first), end: last ? Math.min(Number(last) + 1, size) : size };
  return last ? { start: Math.max(size - Number(last), 0), end: size } : undefined;
}

/** Opens the file at the first read, so that an answer which nobody reads holds no descriptor. */
function readRange(path: string, { start, end }: ByteRange): ReadableStream<Uint8Array> {
  let opening: Promise<FileHandle> | undefined;
  let position = start;
  const close = async () => (await opening)?.close();
  const source = {
    async pull(controller: ReadableStreamDefaultController<Uint8Array>) {
      try {
        opening ??= open(path);
        const chunk = new Uint8Array(Math.min(CHUNK_BYTES, end - position));
        const { bytesRead } = await (await opening).read(chunk, 0, chunk.length, position);
        if (bytesRead === 0 && position < end) throw new Error(`${path} became shorter while it was read.`);
        position += bytesRead;
        controller.enqueue(chunk.subarray(0, bytesRead));
      } catch (error) {
        await close();
        throw error;
      }
      if (position < end) return;
      await close();
      controller.close();
    },
    cancel: close,
  };
  return new ReadableStream(source, { highWaterMark: 0 });
}

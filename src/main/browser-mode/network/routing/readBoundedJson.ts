import { raceWithSignal } from "#shared/failures/raceWithSignal.ts";
import { RoutingError } from "./RoutingError.ts";

/** Stops reading as soon as the answer turns out to be too long, or is no longer wanted. */
export async function readBoundedJson(response: Response, maxBytes: number, signal: AbortSignal): Promise<unknown> {
  const reader = response.body?.getReader();
  try {
    const contentType = response.headers.get("content-type") ?? "";
    if (!/^application\/json(\s*;|$)/i.test(contentType)) throw new RoutingError("INVALID_CONTENT_TYPE");
    const announced = response.headers.get("content-length") ?? "0";
    if (!/^\d+$/.test(announced) || Number(announced) > maxBytes) throw new RoutingError("RESPONSE_TOO_LARGE");
    if (!reader) throw new RoutingError("EMPTY_RESPONSE");
    return JSON.parse(new TextDecoder().decode(await raceWithSignal(readAll(reader, maxBytes), signal)));
  } catch (error) {
    // A body that has broken off can't be cancelled, and needn't be.
    reader?.cancel().catch(() => {});
    throw signal.aborted ? new RoutingError("REQUEST_CANCELLED") : error;
  }
}

async function readAll(reader: ReadableStreamDefaultReader<Uint8Array>, maxBytes: number): Promise<Buffer> {
  const chunks: Uint8Array[] = [];
  let length = 0;
  for (let chunk = await reader.read(); !chunk.done; chunk = await reader.read()) {
    length += chunk.value.length;
    if (length > maxBytes) throw new RoutingError("RESPONSE_TOO_LARGE");
    chunks.push(chunk.value);
  }
  return Buffer.concat(chunks);
}

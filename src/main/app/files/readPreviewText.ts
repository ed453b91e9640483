import { encodingOf } from "@korvane/protocol";
import type { TextPreviewResult } from "#shared/files/filePreview.ts";
import { readFirstBytes } from "./readBytes.ts";

const TEXT_MAX_BYTES = 1024 * 1024;

export async function readPreviewText(path: string): Promise<TextPreviewResult> {
  const bytes = await readFirstBytes(path, TEXT_MAX_BYTES + 1);
  const truncated = bytes.length > TEXT_MAX_BYTES;
  const decoder = new TextDecoder(encodingOf(bytes), { ignoreBOM: true });
  // As a stream, the decoder holds back a character that the cut has split.
  const content = decoder.decode(bytes.subarray(0, TEXT_MAX_BYTES), { stream: true });
  return { content: truncated ? content : content + decoder.decode(), truncated };
}

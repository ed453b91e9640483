interface NodeBuffer extends Uint8Array {
  toString(encoding?: "base64"): string;
  write(text: string, encoding: "base64"): number;
}

// Node has Buffer, pages have the methods of Uint8Array; neither side's types know the other's.
const runtime = globalThis as unknown as {
  Buffer?: { from(buffer: ArrayBufferLike, offset?: number, length?: number): NodeBuffer };
  Uint8Array: { fromBase64(text: string): Uint8Array<ArrayBuffer> };
};

export function toBase64(bytes: Uint8Array): string {
  if (runtime.Buffer) return runtime.Buffer.from(bytes.buffer, bytes.byteOffset, bytes.byteLength).toString("base64");
  return (bytes as Uint8Array & { toBase64(): string }).toBase64();
}

/** The result owns its whole buffer, so any kind of view can be laid over it. */
export function fromBase64(text: string): Uint8Array<ArrayBuffer> {
  if (!runtime.Buffer) return runtime.Uint8Array.fromBase64(text);
  const padding = text.endsWith("==") ? 2 : text.endsWith("=") ? 1 : 0;
  const bytes = new Uint8Array((text.length / 4) * 3 - padding);
  runtime.Buffer.from(bytes.buffer).write(text, "base64");
  return bytes;
}

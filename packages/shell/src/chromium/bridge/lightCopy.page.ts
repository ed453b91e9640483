import { fromBase64, toBase64 } from "../../messaging/base64.ts";

const taken = new Map<string, Uint8Array<ArrayBuffer>[]>();

export function takePicture(id: string, piece: string): void {
  taken.set(id, [...(taken.get(id) ?? []), fromBase64(piece)]);
}

/** The picture that was taken under this id as a JPEG within both limits. Null for what Chromium can't read. */
export async function lightCopy(id: string, longestSide: number, mostBytes: number): Promise<string | null> {
  const picture = new Blob(taken.get(id));
  taken.delete(id);
  // A photo takes seconds, for which the window would stand still. The page's policy must allow workers from blobs.
  const script = URL.createObjectURL(new Blob([`onmessage = ({ data }) => (${draw})(...data).then(postMessage)`]));
  const worker = new Worker(script);
  try {
    const copy = await new Promise<ArrayBuffer | null>((resolve) => {
      worker.onmessage = ({ data }) => resolve(data);
      worker.onerror = () => resolve(null);
      worker.postMessage([picture, longestSide, mostBytes]);
    });
    return copy && toBase64(new Uint8Array(copy));
  } finally {
    worker.terminate();
    URL.revokeObjectURL(script);
  }
}

/** Goes into the worker as text, so it knows nothing from outside. Makes the copy smaller until it is light enough. */
async function draw(file: Blob, longestSide: number, mostBytes: number) {
  const picture = await createImageBitmap(file).catch(() => undefined);
  if (!picture) return null;
  const { width, height } = picture;
  for (let scale = Math.min(1, longestSide / Math.max(width, height)); ; scale *= 0.75) {
    const canvas = new OffscreenCanvas(Math.ceil(width * scale), Math.ceil(height * scale));
    const context = canvas.getContext("2d");
    if (!context) return null;
    context.fillStyle = "white";
    context.fillRect(0, 0, canvas.width, canvas.height);
    context.drawImage(picture, 0, 0, canvas.width, canvas.height);
    const copy = await canvas.convertToBlob({ type: "image/jpeg", quality: 0.85 });
    if (copy.size <= mostBytes || canvas.width * canvas.height === 1) return copy.arrayBuffer();
  }
}

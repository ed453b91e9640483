import { fromBase64 } from "../../messaging/base64.ts";

/** Puts a picture of any format that Chromium reads on the clipboard, which takes only PNG. */
export async function copyImage(base64: string): Promise<boolean> {
  const picture = await createImageBitmap(new Blob([fromBase64(base64)])).catch(() => undefined);
  if (!picture) return false;
  const canvas = new OffscreenCanvas(picture.width, picture.height);
  canvas.getContext("2d")?.drawImage(picture, 0, 0);
  picture.close();
  await navigator.clipboard.write([new ClipboardItem({ "image/png": await canvas.convertToBlob() })]);
  return true;
}

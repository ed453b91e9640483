export interface CropArea {
  x: number;
  y: number;
  width: number;
  height: number;
}

const QUALITY = 0.92;

/** Draws that part of the picture, in its own pixels, as a square JPEG of the given size. */
export async function cropAvatarImage(picture: string, area: CropArea, size: number): Promise<Blob> {
  const image = new Image();
  image.src = picture;
  await image.decode();
  const surface = document.createElement("canvas");
  surface.width = size;
  surface.height = size;
  const context = surface.getContext("2d");
  if (!context) throw new Error("Failed to get canvas 2d context");
  // JPEG has no transparency, and would show it black.
  context.fillStyle = "white";
  context.fillRect(0, 0, size, size);
  context.drawImage(image, area.x, area.y, area.width, area.height, 0, 0, size, size);
  const blob = await new Promise<Blob | null>((resolve) => surface.toBlob(resolve, "image/jpeg", QUALITY));
  if (!blob) throw new Error("Failed to encode cropped image");
  return blob;
}

export interface Images {
  /** Gives an empty image when the file can't be read. */
  fromFile(path: string): ShellImage;
  fromBitmap(bgra: Uint8Array, width: number, height: number): ShellImage;
  /** A still of a video or picture that fits the size; rejects when none can be made. */
  thumbnail(path: string, maxWidth: number, maxHeight: number): Promise<ShellImage>;
}

export interface ShellImage {
  width: number;
  height: number;
  isEmpty(): boolean;
  resize(width: number, height: number): ShellImage;
  /** Four bytes a pixel: blue, green, red, alpha. */
  toBitmap(): Uint8Array;
  toPng(): Uint8Array;
  /** Adds a version for screens of that pixel density. */
  addScale(factor: number, png: Uint8Array): void;
  /** Lets macOS tint the image to suit the menu bar. */
  markTemplate(): void;
}

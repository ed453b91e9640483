export interface Images {
  /** Empty when unreadable. */
  fromFile(path: string): ShellImage;
  fromBitmap(bgra: Uint8Array, width: number, height: number): ShellImage;
  thumbnail(path: string, maxWidth: number, maxHeight: number): Promise<ShellImage>;
}

export interface ShellImage {
  width: number;
  height: number;
  isEmpty(): boolean;
  resize(width: number, height: number): ShellImage;
  toBitmap(): Uint8Array;
  toPng(): Uint8Array;
  addScale(factor: number, png: Uint8Array): void;
  markTemplate(): void;
}

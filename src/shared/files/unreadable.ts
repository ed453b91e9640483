/** Why a viewer can't show a file. */
export type UnreadableReason =
  "empty" | "protected" | "damaged" | "oldWordFile" | "tooLarge" | "unavailable" | "notInspected";

export class UnreadableFileError extends Error {
  constructor(readonly reason: UnreadableReason) {
    super(reason);
    this.name = "UnreadableFileError";
  }
}

/** The whole file, which may have gone or come from a disk that has been pulled out. */
export async function fetchFile(url: string, signal: AbortSignal): Promise<Uint8Array<ArrayBuffer>> {
  const response = await fetch(url, { signal }).catch((error) => {
    throw signal.aborted ? error : new UnreadableFileError("unavailable");
  });
  if (!response.ok) throw new UnreadableFileError("unavailable");
  return new Uint8Array(await response.arrayBuffer());
}

/** Of whatever a reader of that file has thrown. */
export function reasonOf(error: unknown, bytes?: Uint8Array): UnreadableReason {
  if (error instanceof UnreadableFileError) return error.reason;
  if (error instanceof RangeError) return "tooLarge";
  return (bytes && isProtected(bytes)) || isAboutPassword(error) ? "protected" : "damaged";
}

/** The spreadsheet library gives no code. */
function isAboutPassword(error: unknown): boolean {
  return error instanceof Error && error.message.startsWith("File is password-protected");
}

/** The kind that office programs wrote before `.docx` and `.xlsx`. */
export function isOldOfficeFile(bytes: Uint8Array): boolean {
  return bytes[0] === 0xd0 && bytes[1] === 0xcf;
}

/** Office programs put an encrypted document into an older kind of file, as a part of this name. */
export const isProtected = (bytes: Uint8Array) => hasPart(bytes, "EncryptedPackage");

/** Whether an older kind of office file holds it. */
export function hasPart(bytes: Uint8Array, name: string): boolean {
  if (!isOldOfficeFile(bytes)) return false;
  return new TextDecoder("utf-16le").decode(bytes.subarray(0, bytes.length & ~1)).includes(name);
}

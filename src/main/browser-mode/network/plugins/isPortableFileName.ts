const UNFIT = /[\\/:<>"|?*\p{Cc}]|[.\s]$/u;
/** Windows takes such a file for a device, in any folder. */
const DEVICE_NAME = /^(con|prn|aux|nul|com[1-9]|lpt[1-9])(\.|$)/i;

/** Whether the name means one file in its own folder, on every platform. "." and ".." don't. */
export function isPortableFileName(name: string): boolean {
  return !UNFIT.test(name) && !DEVICE_NAME.test(name);
}

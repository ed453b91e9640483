const WORDS = "Insufficient disk space beside the profiles that imports have replaced: ";

/** Only an error's text crosses to the page, so the folders go in it. */
export const lackOfRoomBeside = (folders: string[]) => WORDS + JSON.stringify(folders);

/** Empty for any other failure. */
export function foldersInTheWay(message: string): string[] {
  const [, folders = ""] = message.split(WORDS);
  return folders ? JSON.parse(folders.slice(0, folders.lastIndexOf("]") + 1)) : [];
}

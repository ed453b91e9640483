/**
 * Turns a path into its steps from the root down, each with a label and the whole path up to it.
 */
export interface PathItem {
  label: string;
  path: string;
}

const SHARE = /^\\\\[^\\]+\\[^\\]+(?=\\|$)/;
const DRIVE_OR_SEPARATOR = /^([a-z]:\\|[\\/])/i;

/** From the root to the file, for paths of any platform. */
export function splitPreviewPath(path: string): PathItem[] {
  const separator = path.includes("\\") ? "\\" : "/";
  const share = SHARE.exec(path)?.[0];
  // The root keeps its trailing separator, so the joined names can follow it directly: "C:\" and
  // "out" give "C:\out".
  const root = share ? `${share}\\` : (DRIVE_OR_SEPARATOR.exec(path)?.[0] ?? "");
  const names = path.slice(root.length).split(separator).filter(Boolean);
  const items = names.map((label, index) => ({ label, path: root + names.slice(0, index + 1).join(separator) }));
  return root ? [{ label: root, path: root }, ...items] : items;
}

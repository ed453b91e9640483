import { createHash } from "node:crypto";
import { mkdirSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import type { Platform } from "@korvane/shell";

const NAME_MAP_FILE = ".quorell-name-map.json";
const PORTABLE_PREFIX = "__quorell_portable__";
/** What every system takes, counted in bytes. */
const MAX_NAME_BYTES = 255;

interface Folder {
  /** The names that this folder has, as the system compares them. */
  taken: Set<string>;
  restored: Map<string, string>;
}

/** Gives the names of one backup a form that this system can hold, and that leads to no other folder. */
export class PortableNameMapper {
  private readonly folders = new Map<string, Folder>();

  constructor(private readonly platform: Platform) {}

  map(segments: string[]): string[] {
    const mapped: string[] = [];
    for (const name of segments) mapped.push(this.mapName(name, this.folderAt(mapped)));
    return mapped;
  }

  /** Leaves a list of what was renamed in each folder. */
  writeNameMaps(root: string): void {
    for (const [path, { restored }] of this.folders) {
      const entries = [...restored]
        .filter(([original, name]) => original !== name)
        .map(([original, name]) => ({ original, restored: name }));
      if (entries.length === 0) continue;
      mkdirSync(join(root, path), { recursive: true, mode: 0o700 });
      const content = JSON.stringify({ version: 1, entries });
      writeFileSync(join(root, path, NAME_MAP_FILE), content, { flag: "wx", mode: 0o600 });
    }
  }

  private folderAt(path: string[]): Folder {
    const key = path.join("/");
    const folder = this.folders.get(key) ?? { taken: new Set(), restored: new Map() };
    this.folders.set(key, folder);
    return folder;
  }

  private mapName(original: string, { taken, restored }: Folder): string {
    const known = restored.get(original);
    if (known !== undefined) return known;
    let name = original;
    if (this.isUnfit(original) || taken.has(this.asCompared(original))) {
      const portable = portableForm(original);
      name = portable;
      for (let count = 1; taken.has(this.asCompared(name)); count++) name = `${portable}-${count}`;
    }
    taken.add(this.asCompared(name));
    restored.set(original, name);
    return name;
  }

  private isUnfit(name: string): boolean {
    if (name === "." || name === ".." || this.asCompared(name) === NAME_MAP_FILE) return true;
    if (this.platform !== "win32") return Buffer.byteLength(name) > MAX_NAME_BYTES;
    return /[<>:"/\\|?*\p{Cc}]|[. ]$/u.test(name) || /^(con|prn|aux|nul|com[1-9]|lpt[1-9])(\.|$)/i.test(name);
  }

  private asCompared(name: string): string {
    return this.platform === "linux" ? name : name.toLocaleLowerCase("en-US");
  }
}

function portableForm(name: string): string {
  const encoded = PORTABLE_PREFIX + Buffer.from(name).toString("base64url");
  // The name map still tells what a digest stands for. A count may follow.
  const isTooLong = encoded.length > MAX_NAME_BYTES - 10;
  return isTooLong ? PORTABLE_PREFIX + createHash("sha256").update(name).digest("hex") : encoded;
}

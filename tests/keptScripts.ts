import { randomInt } from "node:crypto";
import { existsSync, mkdirSync, readdirSync, renameSync } from "node:fs";
import { dirname, join } from "node:path";

/** In a home: the browser's caches, and the port of the server from which it gets the scripts. */
const PARTS = [".cache/Korvane/shell-profile", ".config/Korvane/shell-profile/loopback-server"];
const LENT = ".lent";

/**
 * Only from its third start on does a browser find a window's scripts compiled. So a fresh home gets what the browser of an
 * ended application has kept of them, which saves 0.7 seconds of a processor. It holds only for the same port of the
 * server that they come from, and of the services, which their content policy names.
 */
export class KeptScripts {
  readonly servicesPort: number;
  readonly #place: string;

  /** The folder holds a set for each application that has run at the same time, named after its services' port. */
  constructor(folder: string) {
    const free = readdirSync(folder).find((name) => !name.endsWith(LENT) && tryRename(join(folder, name)));
    // Systems lend higher ones to outgoing connections.
    this.servicesPort = Number(free ?? randomInt(10_000, 20_000));
    this.#place = join(folder, String(this.servicesPort));
  }

  putInto(home: string): void {
    moveParts(this.#place + LENT, home);
  }

  takeFrom(home: string): void {
    moveParts(home, this.#place + LENT);
    if (existsSync(this.#place + LENT)) renameSync(this.#place + LENT, this.#place);
  }
}

function tryRename(path: string): boolean {
  try {
    renameSync(path, path + LENT);
    return true;
  } catch {
    // Another test was quicker.
    return false;
  }
}

function moveParts(from: string, to: string): void {
  if (!PARTS.every((part) => existsSync(join(from, part)))) return;
  for (const part of PARTS) {
    mkdirSync(dirname(join(to, part)), { recursive: true, mode: 0o700 });
    renameSync(join(from, part), join(to, part));
  }
}

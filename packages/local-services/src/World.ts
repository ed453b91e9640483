import { randomBytes } from "node:crypto";
import { existsSync, mkdirSync, rmSync } from "node:fs";
import { join } from "node:path";
import { readJsonFile, replaceFileSync } from "@korvane/files";
import type { Language } from "./reader.ts";
import { buildSeed, type SeedName } from "./seed.ts";
import type { State } from "./state.ts";

type PlainRole = "api" | "console" | "shell" | "storage";
/** "secure" is whatever comes through the TLS port. */
type OwnRole = PlainRole | "secure";
/** "site" is every host behind the point of presence. */
export type HostRole = OwnRole | "site";

const HOST_NAMES: Record<PlainRole, string> = {
  api: "127.0.0.1",
  console: "console.localhost",
  shell: "shell.localhost",
  storage: "storage.localhost",
};

interface WorldStart {
  port: number;
  tlsPort: number;
  seed: SeedName;
  frozenAt: number | null;
  language: Language;
  /** The folder goes when the services end, so nobody would read the state again. */
  isTemporary: boolean;
}

/** The state on disk, with the clock and the counters that every service shares. */
export class World {
  state: State;
  readonly objectsDir: string;
  /** Of this system. */
  readonly language: Language;
  private readonly isTemporary: boolean;
  private saved = "";

  /** Goes on with the stored state, else starts from the seed. */
  constructor(
    readonly dir: string,
    start: WorldStart,
  ) {
    mkdirSync(dir, { recursive: true, mode: 0o700 });
    this.objectsDir = join(dir, "objects");
    const { port, tlsPort, seed, frozenAt, language } = start;
    this.language = language;
    this.isTemporary = start.isTemporary;
    this.state = {
      // Under the stored state, so that records which a later version adds are there too.
      ...buildSeed(seed, frozenAt ?? Date.now(), originOf("console", port), language),
      keys: { control: randomSecret(), signing: randomSecret() },
      clock: { frozenAt, offsetMs: 0 },
      ...readStoredState(dir),
      port,
      tlsPort,
    };
    this.save();
  }

  now(): number {
    return (this.state.clock.frozenAt ?? Date.now()) + this.state.clock.offsetMs;
  }

  isoNow(): string {
    return new Date(this.now()).toISOString();
  }

  origin(role: OwnRole): string {
    return role === "secure" ? `https://localhost:${this.state.tlsPort}` : originOf(role, this.state.port);
  }

  /** Who is meant by a request's `Host`. */
  roleOf(host: string | undefined, isSecure: boolean): OwnRole | undefined {
    const { port, tlsPort } = this.state;
    if (isSecure) return host === `localhost:${tlsPort}` || host === `127.0.0.1:${tlsPort}` ? "secure" : undefined;
    return (Object.keys(HOST_NAMES) as PlainRole[]).find((role) => host === `${HOST_NAMES[role]}:${port}`);
  }

  nextId(prefix: string): string {
    const count = (this.state.counters[prefix] ?? 0) + 1;
    this.state.counters[prefix] = count;
    return `${prefix}${count}`;
  }

  /** For an id that is all its holder needs: readable in front, not guessable behind. */
  nextSecret(prefix: string): string {
    return `${this.nextId(`${prefix}-`)}-${randomSecret()}`;
  }

  reset(seed: SeedName): void {
    rmSync(this.objectsDir, { recursive: true, force: true });
    this.state = { ...this.state, ...buildSeed(seed, this.now(), this.origin("console"), this.language) };
  }

  /** Writes only when something has changed, and nothing into a folder that was deleted to begin anew. */
  save(): void {
    if (this.isTemporary) return;
    if (this.saved && !existsSync(join(this.dir, "services.json"))) return;
    const text = JSON.stringify(this.state, null, 2);
    if (text === this.saved) return;
    replaceFileSync(join(this.dir, "state.json"), text, { mode: 0o600 });
    this.saved = text;
  }
}

export function readStoredState(dir: string): Partial<State> {
  return readJsonFile(join(dir, "state.json")) ?? {};
}

/** A record by a key that came from outside: "constructor" finds nothing. */
export function lookUp<Value>(records: Record<string, Value>, key: string): Value | undefined {
  return Object.hasOwn(records, key) ? records[key] : undefined;
}

/** A record that works once: gone afterwards, and not found once it has expired. */
export function useUp<Value extends { expiresAt: number }>(records: Record<string, Value>, key: string, now: number) {
  const record = lookUp(records, key);
  delete records[key];
  return record && record.expiresAt > now ? record : undefined;
}

function originOf(role: PlainRole, port: number): string {
  return `http://${HOST_NAMES[role]}:${port}`;
}

function randomSecret(): string {
  return randomBytes(16).toString("hex");
}

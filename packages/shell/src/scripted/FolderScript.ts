import { appendFileSync, existsSync, readdirSync, readFileSync, renameSync, unlinkSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { decode, encode } from "../messaging/codec.ts";
import {
  changedState,
  type DesktopScript,
  type DesktopState,
  type DialogKind,
  FIRST_STATE,
  type Recording,
} from "./DesktopScript.ts";

/**
 * A script in the files of one folder, which the test shares with every process of the application: the watchdog and
 * a relaunched application take their answers from it too, and what was recorded outlives them all.
 */
export class FolderScript implements DesktopScript {
  constructor(private readonly folder: string) {}

  state(): DesktopState {
    const text = this.#read("state");
    return text ? (decode(text) as DesktopState) : FIRST_STATE;
  }

  set(changes: Partial<DesktopState>): void {
    this.#write("state", changedState(this.state(), changes));
  }

  queueAnswer(dialog: DialogKind, reply: unknown): void {
    this.#write(`answer-${dialog}-${String(process.hrtime.bigint()).padStart(24, "0")}`, reply);
  }

  takeAnswer(dialog: DialogKind): { reply: unknown } | undefined {
    const names = readdirSync(this.folder).filter((name) => name.startsWith(`answer-${dialog}-`));
    for (const name of names.sort()) {
      try {
        const reply = decode(this.#read(name));
        unlinkSync(join(this.folder, name));
        return { reply };
      } catch {
        // Another process has just taken this answer.
      }
    }
    return undefined;
  }

  record(recording: Recording): void {
    appendFileSync(join(this.folder, "recorded"), `${encode(recording)}\n`);
  }

  recorded(): Recording[] {
    // What follows the last line feed is still being written.
    const lines = this.#read("recorded").split("\n").slice(0, -1);
    return lines.map((line) => decode(line) as Recording);
  }

  #read(name: string): string {
    const path = join(this.folder, name);
    return existsSync(path) ? readFileSync(path, "utf8") : "";
  }

  #write(name: string, value: unknown): void {
    const draft = join(this.folder, `draft-${process.pid}`);
    writeFileSync(draft, encode(value));
    renameSync(draft, join(this.folder, name));
  }
}

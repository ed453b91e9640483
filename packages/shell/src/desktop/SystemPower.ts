import type { ChildProcess } from "node:child_process";
import type { Power, PowerEvents } from "../api/desktop.ts";
import { Emitter } from "../Emitter.ts";
import { ShellUnavailableError } from "../ShellUnavailableError.ts";
import { noticeSleep } from "./noticeSleep.ts";
import type { Programs } from "./Programs.ts";

const TRIAL_TIMEOUT_MS = 2_000;

export class SystemPower extends Emitter<PowerEvents> implements Power {
  readonly #blockers = new Map<number, ChildProcess>();
  #lastId = 0;
  #watch: NodeJS.Timeout | undefined;

  constructor(
    private readonly programs: Programs,
    private readonly appName: string,
  ) {
    super();
  }

  override on(event: keyof PowerEvents, listener: () => void): void {
    super.on(event, listener);
    this.#watch ??= noticeSleep(() => {
      this.emit("suspend");
      this.emit("resume");
    });
  }

  startBlocker(): number {
    const options = ["--what=idle:sleep", `--who=${this.appName}`, "--why=Work is in progress"];
    const { status, stderr } = this.programs.runSync("systemd-inhibit", [...options, "true"], TRIAL_TIMEOUT_MS);
    if (status !== 0) throw new ShellUnavailableError("power", `The system won't be kept awake. ${stderr}`);
    const id = ++this.#lastId;
    // cat waits until its input closes, which it does when this process ends in whatever way.
    const child = this.programs.start("systemd-inhibit", [...options, "cat"]);
    child.on("error", () => this.#blockers.delete(id)).on("exit", () => this.#blockers.delete(id));
    this.#blockers.set(id, child);
    return id;
  }

  isBlocking(id: number): boolean {
    return this.#blockers.has(id);
  }

  stopBlocker(id: number): void {
    this.#blockers.get(id)?.stdin?.end();
    this.#blockers.delete(id);
  }
}

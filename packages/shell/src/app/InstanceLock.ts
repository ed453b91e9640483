import { mkdirSync, readFileSync, readlinkSync, renameSync, rmdirSync, rmSync, symlinkSync } from "node:fs";
import { connect, createServer, type Server } from "node:net";
import { dirname, join } from "node:path";
import { json } from "node:stream/consumers";
import { makeRuntimeFolder } from "./systemPaths.ts";

const SOCKET_NAME = "instance.socket";
const RIVAL_WAIT_MS = 20;
const HAND_OVER_TIMEOUT_MS = 2_000;

/**
 * Lets one process at a time use a user-data folder. The lock is a symbolic link, which is made and read in one step;
 * its text is "PID:START:SOCKET". The start time tells the holder from a later process with the same pid.
 */
export class InstanceLock {
  readonly #link: string;
  #held: { text: string; server: Server } | undefined;

  constructor(
    private readonly userData: string,
    private readonly env: NodeJS.ProcessEnv,
  ) {
    this.#link = join(userData, "instance.lock");
  }

  acquire(onSecondLaunch: (argv: string[]) => void): boolean {
    if (isHolderAlive(this.#read())) return false;
    mkdirSync(this.userData, { recursive: true });
    // The socket comes first, so that whoever sees our link can reach us.
    const socket = join(makeRuntimeFolder(this.env), SOCKET_NAME);
    const text = `${process.pid}:${startTimeOf(process.pid)}:${socket}`;
    this.#held = { text, server: listenForLaunches(socket, onSecondLaunch) };
    let isOurs = false;
    try {
      isOurs = this.#claim(text);
    } finally {
      if (!isOurs) this.release();
    }
    return isOurs;
  }

  release(): void {
    if (!this.#held) return;
    const { text, server } = this.#held;
    this.#held = undefined;
    if (this.#read() === text) rmSync(this.#link, { force: true });
    server.close();
    removeSocket(text);
  }

  /** Gives our arguments to the holder. Resolves in any case: the loser has nothing better to do than end. */
  handOver(argv: string[]): Promise<void> {
    const { socket } = parse(this.#read());
    if (!socket) return Promise.resolve();
    return new Promise((resolve) => {
      const connection = connect(socket).setTimeout(HAND_OVER_TIMEOUT_MS, () => connection.destroy());
      connection.on("error", () => {}).on("close", () => resolve());
      connection.resume().end(JSON.stringify(argv));
    });
  }

  #claim(text: string): boolean {
    try {
      symlinkSync(text, this.#link);
      return true;
    } catch (error) {
      if ((error as NodeJS.ErrnoException).code !== "EEXIST") throw error;
    }
    const draft = `${this.#link}.${process.pid}`;
    rmSync(draft, { force: true });
    symlinkSync(text, draft);
    const previous = this.#read();
    if (isHolderAlive(previous)) {
      rmSync(draft);
      return false;
    }
    renameSync(draft, this.#link);
    removeSocket(previous);
    // Another launch may have found the same dead holder. Of the two, the one who wrote last wins.
    Atomics.wait(new Int32Array(new SharedArrayBuffer(4)), 0, 0, RIVAL_WAIT_MS);
    return this.#read() === text;
  }

  /** Gives "" when there is no link. */
  #read(): string {
    try {
      return readlinkSync(this.#link);
    } catch {
      return "";
    }
  }
}

function parse(text: string): { pid?: string; startTime?: string; socket?: string } {
  return /^(?<pid>\d+):(?<startTime>\d+):(?<socket>.+)$/.exec(text)?.groups ?? {};
}

function isHolderAlive(text: string): boolean {
  const { pid, startTime } = parse(text);
  return pid !== undefined && startTimeOf(Number(pid)) === startTime;
}

/** Gives nothing for a process that is gone, or has ended and only waits for its parent to notice. */
function startTimeOf(pid: number): string | undefined {
  try {
    const stat = readFileSync(`/proc/${pid}/stat`, "utf8");
    // The fields are counted from behind the program's name, which may hold spaces and brackets.
    const fields = stat.slice(stat.lastIndexOf(")") + 2).split(" ");
    return fields[0] === "Z" ? undefined : fields[19];
  } catch {
    return undefined;
  }
}

function listenForLaunches(socket: string, onLaunch: (argv: string[]) => void): Server {
  return createServer(async (connection) => {
    // A launch that broke off half-way has nothing to tell.
    const argv: unknown = await json(connection).catch(() => undefined);
    connection.destroy();
    if (Array.isArray(argv)) onLaunch(argv.map(String));
  }).listen(socket);
}

function removeSocket(lockText: string): void {
  const { socket } = parse(lockText);
  if (!socket?.endsWith(`/${SOCKET_NAME}`)) return;
  try {
    rmSync(socket, { force: true });
    rmdirSync(dirname(socket));
  } catch {
    // The system has cleaned up before us, as it does at every start.
  }
}

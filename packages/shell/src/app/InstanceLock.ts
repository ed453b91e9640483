import { mkdirSync, readFileSync, readlinkSync, renameSync, rmdirSync, rmSync, symlinkSync } from "node:fs";
import { connect, createServer, type Server, type Socket } from "node:net";
import { dirname, join } from "node:path";
import { setTimeout as sleep } from "node:timers/promises";
import { makeRuntimeFolder } from "./systemPaths.ts";

const SOCKET_NAME = "instance.socket";
const RIVAL_WAIT_MS = 20;
const HAND_OVER_TIMEOUT_MS = 2_000;
/** Longer than any shutdown that keeps its deadlines. */
const LEAVING_HOLDER_WAIT_MS = 60_000;
const POLL_MS = 50;

/** What the holder says to a second launch. */
type Answer = "taken" | "leaving";

/**
 * Lets one process at a time use a user-data folder. The lock is a symbolic link, which is made and read in one step;
 * its text is "PID:START:SOCKET". The start time tells the holder from a later process with the same pid.
 */
export class InstanceLock {
  readonly #link: string;
  #held: { text: string; server: Server } | undefined;
  #isLeaving = false;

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
    const server = listenForLaunches(socket, (argv) => {
      if (this.#isLeaving) return "leaving";
      onSecondLaunch(argv);
      return "taken";
    });
    this.#held = { text, server };
    let isOurs = false;
    try {
      isOurs = this.#claim(text);
    } finally {
      if (!isOurs) this.release();
    }
    return isOurs;
  }

  stopTakingLaunches(): void {
    this.#isLeaving = true;
  }

  release(): void {
    if (!this.#held) return;
    const { text, server } = this.#held;
    this.#held = undefined;
    if (this.#read() === text) rmSync(this.#link, { force: true });
    server.close();
    removeSocket(text);
  }

  /** Gives our arguments to the holder. "gone": it has ended without taking them, so this launch is still to be made. */
  async handOver(argv: string[]): Promise<"stays" | "gone"> {
    const holder = this.#read();
    const { socket } = parse(holder);
    const answer = socket && (await askHolder(socket, argv));
    if (answer === "taken") return "stays";
    // One that says nothing is in its very last moments, or frozen; then it reads our arguments when it wakes.
    const deadline = performance.now() + (answer === "leaving" ? LEAVING_HOLDER_WAIT_MS : HAND_OVER_TIMEOUT_MS);
    while (this.#read() === holder && isHolderAlive(holder)) {
      if (performance.now() > deadline) return "stays";
      await sleep(POLL_MS);
    }
    return "gone";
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

function listenForLaunches(socket: string, onLaunch: (argv: string[]) => Answer): Server {
  return createServer({ allowHalfOpen: true }, async (connection) => {
    const argv = parseArguments(await readToEnd(connection));
    connection.end(argv ? onLaunch(argv) : "");
  }).listen(socket);
}

function askHolder(socket: string, argv: string[]): Promise<string> {
  const connection = connect(socket).setTimeout(HAND_OVER_TIMEOUT_MS, () => connection.destroy());
  return readToEnd(connection.end(JSON.stringify(argv)));
}

/** What the other side has said until it finished or broke off. Leaves the connection open for an answer. */
function readToEnd(connection: Socket): Promise<string> {
  return new Promise((resolve) => {
    let said = "";
    connection.setEncoding("utf8").on("data", (chunk) => {
      said += chunk;
    });
    for (const event of ["end", "error", "close"]) connection.on(event, () => resolve(said));
  });
}

/** A launch that broke off half-way has nothing to tell. */
function parseArguments(said: string): string[] | undefined {
  try {
    return JSON.parse(said).map(String);
  } catch {
    return undefined;
  }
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

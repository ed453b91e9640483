import { readFile } from "node:fs/promises";
import type { Socket } from "node:net";
import { once } from "es-toolkit/function";

const LOOPBACK = [127, 0, 0, 1];
/** The table of all connections changes while it is read, so one may be missing from it once. */
const READINGS = 3;

/** Who holds a connection's other end. Without a file the program has let go of it, and the user reads as root. */
interface Holder {
  user: number;
  file: number;
}

/** Whether this user's program is at the other end. Anybody on the computer can reach a port of ours. */
export async function isOwnConnection({ localPort = 0, remoteAddress, remotePort = 0 }: Socket): Promise<boolean> {
  // Other systems have no such question, nor such a table.
  if (process.platform !== "linux") return true;
  if (remoteAddress !== LOOPBACK.join(".")) return false;
  const askKernel = await loadQuestion().catch(() => undefined);
  // Not every kernel answers. Reading all connections takes milliseconds, and many times that on a busy machine.
  const holder = askKernel?.(remotePort, localPort) ?? (await findInTable(remotePort, localPort));
  return holder !== undefined && holder.file !== 0 && holder.user === process.getuid?.();
}

async function findInTable(...ports: [number, number]): Promise<Holder | undefined> {
  const ends = ports.map((port) => `0100007F:${port.toString(16).toUpperCase().padStart(4, "0")}`);
  for (let reading = 0; reading < READINGS; reading++) {
    const [, found] = (await readFile("/proc/net/tcp", "latin1")).split(`: ${ends.join(" ")} `, 2);
    if (!found) continue;
    const [, , , , user, , file] = found.split(/\s+/, 7);
    return { user: Number(user), file: Number(file) };
  }
  return undefined;
}

const NETLINK = 16;
const RAW_UNTIL_EXEC = 0x80003;
const SOCKET_QUESTIONS = 4;
const AT_ONCE = 0x40;

/** `struct inet_diag_req_v2` and `struct inet_diag_msg` of linux/inet_diag.h, each behind its `struct nlmsghdr`. */
const loadQuestion = once(async () => {
  const { default: koffi } = await import("koffi");
  const system = koffi.load(null);
  const open = system.func("int socket(int, int, int)");
  const send = system.func("intptr_t send(int, const void *, size_t, int)");
  const receive = system.func("intptr_t recv(int, void *, size_t, int)");
  const close = system.func("int close(int)");

  const question = Buffer.alloc(72);
  question.writeUInt32LE(question.length, 0);
  // SOCK_DIAG_BY_FAMILY as a request; AF_INET, IPPROTO_TCP, in any state, and known by its ends alone.
  question.set([20, 0, 1, 0], 4);
  question.set([2, 6], 16);
  question.fill(0xff, 20, 24).fill(0xff, 64);
  question.set(LOOPBACK, 28);
  question.set(LOOPBACK, 44);

  return (remotePort: number, localPort: number): Holder | undefined => {
    question.writeUInt16BE(remotePort, 24);
    question.writeUInt16BE(localPort, 26);
    const answer = Buffer.alloc(1024);
    const socket = open(NETLINK, RAW_UNTIL_EXEC, SOCKET_QUESTIONS);
    send(socket, question, question.length, 0);
    receive(socket, answer, answer.length, AT_ONCE);
    close(socket);
    // A refusal names no ends. For a connection that has gone, the kernel may name a listener at its port.
    if (!answer.subarray(20, 56).equals(question.subarray(24, 60))) return;
    return { user: answer.readUInt32LE(80), file: answer.readUInt32LE(84) };
  };
});

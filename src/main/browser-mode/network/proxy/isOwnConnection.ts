import type { Socket } from "node:net";
import { once } from "es-toolkit/function";

const LOOPBACK = "127.0.0.1";

/**
 * Whether this user's program is at the other end. Anybody on the computer can reach a port of ours. The system finds
 * one connection at once, while its table of all takes milliseconds to read.
 */
export async function isOwnConnection({ localPort = 0, remoteAddress, remotePort = 0 }: Socket): Promise<boolean> {
  // Other systems can't be asked.
  if (process.platform !== "linux") return true;
  if (remoteAddress !== LOOPBACK) return false;
  const ends = Buffer.alloc(36);
  ends.writeUInt16BE(remotePort, 0);
  ends.writeUInt16BE(localPort, 2);
  for (const offset of [4, 20]) ends.set(LOOPBACK.split(".").map(Number), offset);
  const found = (await loadSocketQuestions())(ends);
  // When the connection is gone, the system may name a listener at its port instead.
  if (!found?.ends.equals(ends)) return false;
  // Without a file the program has let go of it, and the user reads as root.
  return found.file !== 0 && found.user === process.getuid?.();
}

const NETLINK = 16;
const RAW_UNTIL_EXEC = 0x80003;
const SOCKET_QUESTIONS = 4;
const AT_ONCE = 0x40;

/** `struct inet_diag_req_v2` and `struct inet_diag_msg` of linux/inet_diag.h, each behind its `struct nlmsghdr`. */
const loadSocketQuestions = once(async () => {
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

  return (ends: Buffer) => {
    const answer = Buffer.alloc(1024);
    question.set(ends, 24);
    const socket = open(NETLINK, RAW_UNTIL_EXEC, SOCKET_QUESTIONS);
    try {
      send(socket, question, question.length, 0);
      if (receive(socket, answer, answer.length, AT_ONCE) < 88) return;
    } finally {
      close(socket);
    }
    return { ends: answer.subarray(20, 56), user: answer.readUInt32LE(80), file: answer.readUInt32LE(84) };
  };
});

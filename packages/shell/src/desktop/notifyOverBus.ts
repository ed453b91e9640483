import { connect, type Socket } from "node:net";
import { join } from "node:path";
import { MessageBody } from "./MessageBody.ts";

export interface BusNotification {
  appName: string;
  icon: string;
  title: string;
  body: string;
  silent: boolean;
}

const TIMEOUT_MS = 5_000;
const SERVICE = "org.freedesktop.Notifications";
const BUS = "org.freedesktop.DBus";
const HEADER_BYTES = 16;
const [METHOD_CALL, METHOD_RETURN, FAILURE] = [1, 2, 3];

/**
 * Has the desktop's service show it, and gives the number under which it does; nothing where there is no service. Without
 * a program in between: every user of the computer can read the command lines of all programs.
 */
export async function notifyOverBus(
  env: NodeJS.ProcessEnv,
  notification: BusNotification,
): Promise<number | undefined> {
  const path = socketOf(env);
  if (!path) return undefined;
  const socket = connect(path);
  const timer = setTimeout(() => socket.destroy(), TIMEOUT_MS);
  try {
    return await exchange(socket, notification);
  } catch {
    return undefined;
  } finally {
    clearTimeout(timer);
    socket.destroy();
  }
}

async function exchange(socket: Socket, notification: BusNotification): Promise<number | undefined> {
  const user = Buffer.from(String(process.getuid?.())).toString("hex");
  socket.write(`\0AUTH EXTERNAL ${user}\r\n`);
  let unread = Buffer.alloc(0);
  let isGreeted = false;
  const answers: Buffer[] = [];
  for await (const chunk of socket) {
    unread = Buffer.concat([unread, chunk]);
    if (!isGreeted) {
      const end = unread.indexOf("\r\n");
      if (end < 0) continue;
      if (!unread.toString("latin1").startsWith("OK")) return undefined;
      unread = unread.subarray(end + 2);
      isGreeted = true;
      socket.write(Buffer.concat([Buffer.from("BEGIN\r\n"), hello(), notify(notification)]));
    }
    for (let length = lengthOfFirst(unread); length <= unread.length; length = lengthOfFirst(unread)) {
      const message = unread.subarray(0, length);
      if ([METHOD_RETURN, FAILURE].includes(message[1] ?? 0)) answers.push(message);
      unread = unread.subarray(length);
    }
    // The first is the bus's own, to our greeting.
    const answer = answers[1];
    if (answer)
      return answer[1] === METHOD_RETURN ? answer.readUInt32LE(answer.length - answer.readUInt32LE(4)) : undefined;
  }
  return undefined;
}

const hello = () => call(1, BUS, "/org/freedesktop/DBus", "Hello");

function notify({ appName, icon, title, body, silent }: BusNotification): Buffer {
  const content = new MessageBody().text(appName).number(0).text(icon).text(title).text(body);
  content.list(4, () => content.text("default").text(""));
  content.list(8, () => content.text("suppress-sound").signature("b").number(Number(silent)));
  // It stays as long as the service likes.
  content.number(0xffff_ffff);
  return call(2, SERVICE, "/org/freedesktop/Notifications", "Notify", { signature: "susssasa{sv}i", content });
}

function call(
  serial: number,
  service: string,
  path: string,
  member: string,
  { signature, content }: { signature?: string; content?: MessageBody } = {},
): Buffer {
  const body = content?.bytes() ?? Buffer.alloc(0);
  const head = new MessageBody().raw("l".charCodeAt(0), METHOD_CALL, 0, 1).number(body.length).number(serial);
  head.list(8, () => {
    head.align(8).raw(1).signature("o").text(path);
    head.align(8).raw(2).signature("s").text(service);
    head.align(8).raw(3).signature("s").text(member);
    head.align(8).raw(6).signature("s").text(service);
    if (signature) head.align(8).raw(8).signature("g").signature(signature);
  });
  return Buffer.concat([head.align(8).bytes(), body]);
}

/** Infinite while too little is there to tell. */
function lengthOfFirst(received: Buffer): number {
  if (received.length < HEADER_BYTES) return Number.POSITIVE_INFINITY;
  return HEADER_BYTES + Math.ceil(received.readUInt32LE(12) / 8) * 8 + received.readUInt32LE(4);
}

function socketOf({ DBUS_SESSION_BUS_ADDRESS: address, XDG_RUNTIME_DIR: runtimeDir }: NodeJS.ProcessEnv) {
  if (!address) return runtimeDir && join(runtimeDir, "bus");
  const [, kind, path = ""] = /(?:^|;)unix:(?:[^;]*,)?(path|abstract)=([^,;]+)/.exec(address) ?? [];
  return kind && (kind === "abstract" ? "\0" : "") + decodeURIComponent(path);
}

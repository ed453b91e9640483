import { connect, type Socket } from "node:net";
import { join } from "node:path";
import { MessageBody } from "./MessageBody.ts";

export interface BusNotification {
  appName: string;
  icon: string;
  title: string;
  body: string;
  /** What a click on it does, for the services that show a button for that. */
  action: string;
  silent: boolean;
}

const TIMEOUT_MS = 5_000;
const SERVICE = "org.freedesktop.Notifications";
const SERVICE_PATH = "/org/freedesktop/Notifications";
const BUS = "org.freedesktop.DBus";
const HEADER_BYTES = 16;
const [METHOD_CALL, METHOD_RETURN, FAILURE, SIGNAL] = [1, 2, 3, 4];

/**
 * Has the desktop's service show it, and gives what takes it back; nothing where there is no service. Without a program in
 * between: every user of the computer can read the command lines of all programs. The connection lasts as long as the
 * notification, since some services tell what becomes of it only there.
 */
export async function notifyOverBus(
  env: NodeJS.ProcessEnv,
  notification: BusNotification,
  on: (event: "click" | "close") => void,
): Promise<(() => void) | undefined> {
  const path = socketOf(env);
  if (!path) return undefined;
  const socket = connect(path);
  const messages = untilBroken(exchange(socket, notification));
  const timer = setTimeout(() => socket.destroy(), TIMEOUT_MS);
  const id = await numberFrom(messages);
  clearTimeout(timer);
  if (id === undefined) {
    socket.destroy();
    return undefined;
  }
  void untilClosed(messages, id, () => on("click")).then(() => on("close"));
  return () => void socket.write(closeNotification(id));
}

async function numberFrom(messages: AsyncGenerator<Buffer>): Promise<number | undefined> {
  const answers: Buffer[] = [];
  // The bus itself answers the first two calls.
  while (answers.length < 3) {
    const { value: message, done } = await messages.next();
    if (done) return undefined;
    if ([METHOD_RETURN, FAILURE].includes(message[1] ?? 0)) answers.push(message);
  }
  const answer = answers[2];
  return answer?.[1] === METHOD_RETURN ? firstNumber(answer) : undefined;
}

async function untilClosed(messages: AsyncGenerator<Buffer>, id: number, onClick: () => void): Promise<void> {
  for await (const message of messages) {
    const tells = (signal: string) =>
      message[1] === SIGNAL && message.includes(`${signal}\0`) && firstNumber(message) === id;
    if (tells("ActionInvoked")) onClick();
    if (tells("NotificationClosed")) return;
  }
}

const firstNumber = (message: Buffer) => message.readUInt32LE(message.length - message.readUInt32LE(4));

/** A connection that fails has ended, too; a fault of who reads from it isn't caught here. */
async function* untilBroken(messages: AsyncGenerator<Buffer>): AsyncGenerator<Buffer> {
  try {
    yield* messages;
  } catch {}
}

async function* exchange(socket: Socket, notification: BusNotification): AsyncGenerator<Buffer> {
  const user = Buffer.from(String(process.getuid?.())).toString("hex");
  socket.write(`\0AUTH EXTERNAL ${user}\r\n`);
  let unread = Buffer.alloc(0);
  let isGreeted = false;
  for await (const chunk of socket) {
    unread = Buffer.concat([unread, chunk]);
    if (!isGreeted) {
      const end = unread.indexOf("\r\n");
      if (end < 0) continue;
      if (!unread.toString("latin1").startsWith("OK")) return;
      unread = unread.subarray(end + 2);
      isGreeted = true;
      socket.write(Buffer.concat([Buffer.from("BEGIN\r\n"), hello(), listen(), notify(notification)]));
    }
    for (let length = lengthOfFirst(unread); length <= unread.length; length = lengthOfFirst(unread)) {
      const message = unread.subarray(0, length);
      unread = unread.subarray(length);
      yield message;
    }
  }
}

const hello = () => call(1, BUS, "/org/freedesktop/DBus", "Hello");

const listen = () =>
  call(2, BUS, "/org/freedesktop/DBus", "AddMatch", {
    signature: "s",
    content: new MessageBody().text(`type='signal',interface='${SERVICE}'`),
  });

function notify({ appName, icon, title, body, action, silent }: BusNotification): Buffer {
  const content = new MessageBody().text(appName).number(0).text(icon).text(title).text(body);
  content.list(4, () => content.text("default").text(action));
  content.list(8, () => content.text("suppress-sound").signature("b").number(Number(silent)));
  // It stays as long as the service likes.
  content.number(0xffff_ffff);
  return call(3, SERVICE, SERVICE_PATH, "Notify", { signature: "susssasa{sv}i", content });
}

const closeNotification = (id: number) =>
  call(4, SERVICE, SERVICE_PATH, "CloseNotification", { signature: "u", content: new MessageBody().number(id) });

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

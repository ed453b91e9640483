import { once } from "node:events";
import { readFile } from "node:fs/promises";
import { createConnection, type Socket } from "node:net";
import { hostname } from "node:os";
import { join } from "node:path";

/** What the protocol knows without having been asked. */
export const ANY_TYPE = 0;
export const WM_HINTS = 35;
export const WM_TRANSIENT_FOR = 68;

const COOKIE = "MIT-MAGIC-COOKIE-1";
const MESSAGE_BYTES = 32;
const MAX_VALUES = 4096;
const REPLY = 1;
const EVENTS_WANTED = 0x800;
/** After it the server counts from 0 again. */
const LAST_NUMBER = 0xffff;
/** A server can be kept busy by another program. */
const PATIENCE_MS = 2000;

/** Just enough of the X protocol to ask for properties and to send events, so that no program has to be installed for it. */
export class XServer {
  /** The window that holds all others. */
  readonly root: number;
  /** What tells one program's windows apart. The rest of their ids is the program's. */
  private readonly ownPart: number;
  private received = Buffer.alloc(0);
  private requests = 0;
  private onEvent = (_event: Buffer) => {};
  /** By the number of the request. */
  private readonly waiting = new Map<number, (reply: Buffer | undefined) => void>();

  /** Undefined where there is none, as on Windows. */
  static async connect(env: NodeJS.ProcessEnv): Promise<XServer | undefined> {
    const number = /^(?:unix)?:(\d+)/.exec(env.DISPLAY ?? "")?.[1];
    if (!number) return undefined;
    const socket = createConnection(`/tmp/.X11-unix/X${number}`);
    try {
      await once(socket, "connect");
      const cookie = await readCookie(env, number);
      const name = Buffer.from(cookie ? COOKIE : "");
      const greeting = Buffer.from([0x6c, 0, 11, 0, 0, 0, name.length, 0, cookie?.length ?? 0, 0, 0, 0]);
      socket.write(Buffer.concat([greeting, padded(name), padded(cookie ?? Buffer.alloc(0))]));
      return new XServer(socket, await readWelcome(socket));
    } catch {
      socket.destroy();
      return undefined;
    }
  }

  private constructor(
    private readonly socket: Socket,
    welcome: Buffer,
  ) {
    this.ownPart = welcome.readUInt32LE(16);
    const [vendorLength, formatCount] = [welcome.readUInt16LE(24), welcome.readUInt8(29)];
    this.root = welcome.readUInt32LE(40 + Math.ceil(vendorLength / 4) * 4 + formatCount * 8);
    socket.on("data", (data) => this.receive(data)).unref();
    const giveUp = () => {
      for (const resolve of this.waiting.values()) resolve(undefined);
    };
    socket.on("error", giveUp).on("close", giveUp);
  }

  get isClosed(): boolean {
    return this.socket.destroyed;
  }

  async atom(name: string): Promise<number> {
    const text = padded(Buffer.from(name));
    const reply = await this.ask(request(16, 0, [name.length], text));
    return reply?.readUInt32LE(8) ?? 0;
  }

  /** Its numbers; none when the window has no such property or has gone. */
  async property(window: number, property: number): Promise<number[]> {
    const reply = await this.ask(request(20, 0, [window, property, ANY_TYPE, 0, MAX_VALUES]));
    if (reply?.readUInt8(1) !== 32) return [];
    return valuesIn(reply, reply.readUInt32LE(16));
  }

  /** The modifier keys that are held, and the mouse buttons, as bits. */
  async heldKeys(): Promise<number> {
    return (await this.ask(request(38, 0, [this.root])))?.readUInt16LE(24) ?? 0;
  }

  /** What gets the keys that are pressed now. */
  async focused(): Promise<number> {
    return (await this.ask(request(43, 0, [])))?.readUInt32LE(8) ?? 0;
  }

  isOfSameProgram(window: number, other: number): boolean {
    return (window & ~this.ownPart) === (other & ~this.ownPart);
  }

  /** The windows that lie right in another one, from the lowest to the highest. */
  async windowsIn(window: number): Promise<number[]> {
    const reply = await this.ask(request(15, 0, [window]));
    return reply ? valuesIn(reply, reply.readUInt16LE(16)) : [];
  }

  setProperty(window: number, property: number, type: number, values: number[]): void {
    this.send(request(18, 0, [window, property, type, 32, values.length, ...values]));
  }

  /** Tells of what happens in the root window, of the kinds in the mask. */
  listen(mask: number, onEvent: (event: Buffer) => void): void {
    this.onEvent = onEvent;
    this.send(request(2, 0, [this.root, EVENTS_WANTED, mask]));
  }

  /** To the program that made the window, or with a mask to whoever has asked for such events. */
  sendEvent(window: number, event: Buffer, mask = 0): void {
    this.send(request(25, 0, [window, mask], Buffer.concat([event], MESSAGE_BYTES)));
  }

  private send(bytes: Buffer): void {
    this.requests = (this.requests + 1) & LAST_NUMBER;
    this.socket.write(bytes);
  }

  private ask(bytes: Buffer): Promise<Buffer | undefined> {
    return new Promise((resolve) => {
      this.send(bytes);
      if (this.socket.destroyed) resolve(undefined);
      else this.waiting.set(this.requests, resolve);
      setTimeout(resolve, PATIENCE_MS, undefined).unref();
    });
  }

  private receive(data: Buffer): void {
    this.received = Buffer.concat([this.received, data]);
    while (this.received.length >= MESSAGE_BYTES) {
      const isReply = this.received[0] === REPLY;
      const length = MESSAGE_BYTES + (isReply ? this.received.readUInt32LE(4) * 4 : 0);
      if (this.received.length < length) return;
      const message = this.received.subarray(0, length);
      this.received = this.received.subarray(length);
      if (message.readUInt8() > REPLY) this.onEvent(message);
      else {
        const number = message.readUInt16LE(2);
        this.waiting.get(number)?.(isReply ? message : undefined);
        this.waiting.delete(number);
      }
    }
  }
}

function valuesIn(reply: Buffer, length: number): number[] {
  return Array.from({ length }, (_, place) => reply.readUInt32LE(MESSAGE_BYTES + place * 4));
}

function request(code: number, detail: number, values: number[], rest = Buffer.alloc(0)): Buffer {
  const head = Buffer.alloc(4 + values.length * 4);
  head.writeUInt8(code, 0);
  head.writeUInt8(detail, 1);
  head.writeUInt16LE((head.length + rest.length) / 4, 2);
  for (const [place, value] of values.entries()) head.writeUInt32LE(value, 4 + place * 4);
  return Buffer.concat([head, rest]);
}

const padded = (bytes: Buffer) => Buffer.concat([bytes], Math.ceil(bytes.length / 4) * 4);

async function readWelcome(socket: Socket): Promise<Buffer> {
  const signal = AbortSignal.timeout(PATIENCE_MS);
  let received = Buffer.alloc(0);
  while (received.length < 8 || received.length < 8 + received.readUInt16LE(6) * 4) {
    const [data] = await once(socket, "data", { signal });
    received = Buffer.concat([received, data]);
  }
  if (received[0] !== REPLY) throw new Error("The X server refused us");
  return received;
}

/** What lets the user's programs in. Without one the server goes by the user's name. */
async function readCookie({ XAUTHORITY, HOME = "" }: NodeJS.ProcessEnv, display: string): Promise<Buffer | undefined> {
  const file = await readFile(XAUTHORITY || join(HOME, ".Xauthority")).catch(() => Buffer.alloc(0));
  let other: Buffer | undefined;
  for (let place = 0; place + 2 < file.length; ) {
    place += 2;
    const [address, number, name, cookie] = Array.from({ length: 4 }, () => {
      const end = place + 2 + file.readUInt16BE(place);
      const field = file.subarray(place + 2, end);
      place = end;
      return field;
    });
    if (String(name) !== COOKIE || !["", display].includes(String(number))) continue;
    // A computer that was renamed has an old one, too.
    if (String(address) === hostname()) return cookie;
    other ??= cookie;
  }
  return other;
}

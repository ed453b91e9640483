// The line between a test and the main process that it has launched: one encoded message in each line of text.
import type { Socket } from "node:net";
import { StringDecoder } from "node:string_decoder";
import { decode, encode } from "../messaging/codec.ts";
import type { LiveControl } from "../scripted/liveControl.ts";

export interface PageStatus {
  state: "missing" | "loading" | "ready" | "crashed";
  windowId?: number;
  /** Grows with every document that the window has loaded. */
  documents?: number;
}

export function isSettled(status: PageStatus): status is PageStatus & { windowId: number } {
  return status.windowId !== undefined && status.state !== "loading";
}

export interface RemoteControl extends LiveControl {
  pageStatus(index: number): Promise<PageStatus>;
  /** As soon as the window has loaded or crashed, or after a second without that: a start would be asked 50 times in it. */
  pageOnceSettled(index: number): Promise<PageStatus>;
  /** Sends a DevTools command to the page of the window with that index. No answer: it has yet to open or load. */
  command(index: number, method: string, params: object): Promise<{ result: unknown } | undefined>;
  /** Also loads a page again that has crashed. */
  reload(windowId: number): Promise<void>;
  /** Settles when the window has closed, or its listeners have been asked. */
  closeAsUser(windowId: number): Promise<void>;
}

export interface ControlRequest {
  id: number;
  member: keyof RemoteControl;
  args: unknown[];
}

export interface ControlAnswer {
  id: number;
  result?: unknown;
  error?: Error;
}

/** The first message from the main process. */
export interface ControlGreeting {
  pid: number;
}

export function writeMessage(socket: Socket, message: ControlRequest | ControlAnswer | ControlGreeting): void {
  socket.write(`${encode(message)}\n`);
}

export function readMessages<Message>(socket: Socket, receive: (message: Message) => void): void {
  const decoder = new StringDecoder();
  let unfinished = "";
  socket.on("data", (chunk) => {
    const [first = "", ...rest] = decoder.write(chunk).split("\n");
    const lines = [unfinished + first, ...rest];
    unfinished = lines.pop() ?? "";
    for (const line of lines) receive(decode(line) as Message);
  });
  // The other side has ended, and "close" follows.
  socket.on("error", () => {});
}

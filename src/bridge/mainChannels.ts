import type { BridgeShell, Port } from "@korvane/shell/bridge";
import type {
  AnswerOf,
  ArgumentsOf,
  EventChannel,
  OneWayChannel,
  PayloadOf,
  RequestChannel,
} from "#shared/channels/channelContracts.ts";

export type MainChannels = ReturnType<typeof mainChannels>;

/** Makes a named function out of a channel. Pages get only such functions, never a way to name a channel. */
export function mainChannels(shell: BridgeShell) {
  return {
    request:
      <Name extends RequestChannel>(channel: Name) =>
      (...args: ArgumentsOf<Name>): Promise<AnswerOf<Name>> =>
        shell.request(channel, ...args),
    send:
      <Name extends OneWayChannel>(channel: Name) =>
      (...args: ArgumentsOf<Name>): void =>
        shell.send(channel, ...args),
    /** The listener gets the payload only; the returned function removes exactly this registration. */
    listen:
      <Name extends EventChannel>(channel: Name) =>
      (listener: (payload: PayloadOf<Name>) => void): (() => void) =>
        shell.listen(channel, (payload) => listener(payload)),
    /** For the bridge itself, which checks the payload and keeps the port. */
    receive(channel: EventChannel, listener: (payload: unknown, port?: Port) => void): void {
      shell.listen(channel, listener);
    },
  };
}

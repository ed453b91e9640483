/*
 * Merges the channel lists of all areas into one map and derives from it the names of each kind
 * and the types that travel on them. A new channel needs only an entry in its area's list. Two
 * lists that give one name different types don't compile.
 */
import type { AgentChannels } from "./agentChannels.ts";
import type { AuthChannels } from "./authChannels.ts";
import type { BrowserModeChannels } from "./browserModeChannels.ts";
import type { DataTransferChannels } from "./dataTransferChannels.ts";
import type { FileChannels } from "./fileChannels.ts";
import type { LifecycleChannels } from "./lifecycleChannels.ts";
import type { LocalDataChannels } from "./localDataChannels.ts";
import type { SystemChannels } from "./systemChannels.ts";
import type { TelemetryChannels } from "./telemetryChannels.ts";
import type { UpdateChannels } from "./updateChannels.ts";
import type { WindowChannels } from "./windowChannels.ts";

/** Every channel by name, with its kind and what travels on it: a wrong channel or payload doesn't compile. */
interface Contracts
  extends AgentChannels,
    AuthChannels,
    BrowserModeChannels,
    DataTransferChannels,
    FileChannels,
    LifecycleChannels,
    LocalDataChannels,
    SystemChannels,
    TelemetryChannels,
    UpdateChannels,
    WindowChannels {}

export type Channel = keyof Contracts;
/**
 * Maps each name to itself or to never, then looks up all names at once; never vanishes from the
 * union. For "agent:retry" the kind is "request", so it stays in the request names and drops out
 * of the event names.
 */
type ChannelOfKind<Kind> = { [Name in Channel]: Contracts[Name]["kind"] extends Kind ? Name : never }[Channel];

export type RequestChannel = ChannelOfKind<"request">;
export type OneWayChannel = ChannelOfKind<"one-way">;
export type EventChannel = ChannelOfKind<"event">;

/**
 * A labelled tuple: "plan-document:write" gives [sessionId: string, markdown: string], ready to be
 * spread as parameters.
 */
export type ArgumentsOf<Name extends RequestChannel | OneWayChannel> = Contracts[Name]["arguments"];
export type AnswerOf<Name extends RequestChannel> = Contracts[Name]["answer"];
export type PayloadOf<Name extends EventChannel> = Contracts[Name]["payload"];

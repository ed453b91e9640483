import type { CloudClient } from "../../context/CloudClient.ts";
import { ControlRefusal } from "../../control/ControlPlane.ts";
import type { AiSettings } from "../../surroundings/agentSettings.ts";
import { fetchPatiently, isOnThisComputer } from "../../surroundings/fetchPatiently.ts";
import { failureOfStatus, GatewayFailure } from "./gatewayErrors.ts";
import type { ModelHabits } from "./ModelHabits.ts";
import { LONGEST_ANSWER, messagesWire } from "./messagesWire.ts";
import { answerOn, type CompletionRequest, type OwnWire } from "./OwnWire.ts";
import { responsesWire } from "./responsesWire.ts";

/**
 * A model may think for long, also after its service has said that the answer begins, and an answer may stream for longer.
 * Only silence ends it.
 */
const SILENCE_LIMIT_MS = 290_000;
/** A model on the user's own computer may read for many minutes, and one that has ended hangs up by itself. */
const SILENCE_LIMIT_HERE_MS = 1_800_000;
const ERROR_BODY_LENGTH = 10_000;

/** HTTP to the AI gateway, with the user's token or with a key of their own. */
export class GatewayLine {
  constructor(
    private readonly ai: AiSettings,
    private readonly cloud: Pick<CloudClient, "fetch">,
  ) {}

  /** Undefined for a model that is asked for completions, as most are. */
  ownWireOf({ usesTools }: ModelHabits): OwnWire | undefined {
    if (isAnthropic(this.ai.address)) return messagesWire;
    return usesTools === "at /responses" ? responsesWire : undefined;
  }

  /** The answer as a streamed completion, whatever the service speaks. */
  ask(request: CompletionRequest, signal: AbortSignal, habits: ModelHabits): AsyncIterable<string> {
    const wire = this.ownWireOf(habits);
    if (!wire) {
      // Anthropic demands a limit, and some gateways leave it to us to set one.
      const limit = habits.misses("max_tokens") && { max_tokens: LONGEST_ANSWER };
      return this.read("/chat/completions", { ...request, ...limit, stream: true }, signal);
    }
    return answerOn(wire, this.read(wire.path, wire.bodyOf(request, habits.takesField), signal));
  }

  /** The answer's text as it arrives. Throws a `GatewayFailure`, or the signal's reason. Leaving it closes the line. */
  async *read(path: string, body: object | undefined, signal: AbortSignal): AsyncIterable<string> {
    const line = new AbortController();
    const isHere = this.ai.address && isOnThisComputer(this.ai.address);
    const wait = () => setTimeout(() => line.abort(), isHere ? SILENCE_LIMIT_HERE_MS : SILENCE_LIMIT_MS);
    let silence = wait();
    try {
      const response = await this.#send(path, body, AbortSignal.any([signal, line.signal]));
      const decoder = new TextDecoder();
      let complaint = "";
      for await (const bytes of response.body ?? []) {
        clearTimeout(silence);
        silence = wait();
        const text = decoder.decode(bytes, { stream: true });
        if (response.ok) yield text;
        else complaint += text;
        if (complaint.length > ERROR_BODY_LENGTH) break;
      }
      if (!response.ok) {
        const failure = failureOfStatus(response.status, complaint, JSON.stringify(body));
        failure.retryAfterSeconds ||= secondsUntil(response.headers.get("retry-after"));
        throw failure;
      }
    } catch (error) {
      signal.throwIfAborted();
      if (error instanceof GatewayFailure) throw error;
      throw new GatewayFailure(error instanceof ControlRefusal ? "MODEL_UNAUTHORIZED" : "MODEL_CONNECTION_LOST");
    } finally {
      clearTimeout(silence);
      line.abort();
    }
  }

  #send(path: string, body: object | undefined, signal: AbortSignal): Promise<Response> {
    const { address, key } = this.ai;
    if (!address) throw new GatewayFailure("MODEL_NOT_CONFIGURED");
    const headers = { "content-type": "application/json" };
    const request = body ? { method: "POST", body: JSON.stringify(body), headers, signal } : { headers: {}, signal };
    if (!key) return this.cloud.fetch(address + path, { ...request, reason: "model", isOpenEnded: true });
    return fetchPatiently(address + path, {
      ...request,
      headers: {
        ...request.headers,
        ...(isAnthropic(address)
          ? { "x-api-key": key, "anthropic-version": "2023-06-01" }
          : { Authorization: `Bearer ${key}` }),
      },
    });
  }
}

const isAnthropic = (address = "") => address.startsWith("https://api.anthropic.com/");

/** The header holds seconds or a date. */
function secondsUntil(retryAfter: string | null): number {
  const seconds = Number(retryAfter ?? 0);
  return (
    Math.max(0, Math.ceil(Number.isNaN(seconds) ? (Date.parse(`${retryAfter}`) - Date.now()) / 1_000 : seconds)) || 0
  );
}

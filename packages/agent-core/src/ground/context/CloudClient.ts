import type { AppContext } from "@korvane/protocol";
import { ControlRefusal } from "../control/ControlPlane.ts";
import { fetchPatiently } from "../surroundings/fetchPatiently.ts";
import type { MainLine } from "../surroundings/MainLine.ts";
import { withTimeLimit } from "../surroundings/withTimeLimit.ts";

const TOKEN_MARGIN_MS = 60_000;
const CALL_LIMIT_MS = 30_000;

export interface CloudCall {
  /** Why a token is wanted, for the main process's log. */
  reason: string;
  method?: string;
  headers?: Record<string, string>;
  body?: string;
  signal?: AbortSignal;
  /** Lifts the time limit: the caller ends it, by its signal. */
  isOpenEnded?: boolean;
}

/** Calls the cloud services in the name of one account and company. */
export class CloudClient {
  #question: { isForced: boolean; answer: Promise<string | null> } | undefined;

  constructor(
    private readonly context: AppContext,
    private readonly main: MainLine,
    private readonly life: AbortSignal,
  ) {}

  /** Resolves with any status. Without a token it is refused with "NOT_ALLOWED". */
  async fetch(url: string, call: CloudCall): Promise<Response> {
    const response = await this.#send(url, call, false);
    if (response.status !== 401) return response;
    await response.body?.cancel();
    return this.#send(url, call, true);
  }

  async #send(url: string, { reason, signal, headers, isOpenEnded, ...request }: CloudCall, forceRefresh: boolean) {
    // The context's end counts too: a token that comes after it may be another account's.
    const wanted = AbortSignal.any(signal ? [this.life, signal] : [this.life]);
    wanted.throwIfAborted();
    const token = await unlessAborted(this.#freshToken(reason, forceRefresh), wanted);
    if (!token) throw new ControlRefusal("NOT_ALLOWED", "Nobody is signed in");
    return (isOpenEnded ? fetchPatiently : fetch)(url, {
      ...request,
      headers: {
        ...headers,
        Authorization: `Bearer ${token}`,
        "X-App-Code": "quorell",
        "x-korvane-company-id": this.context.companyId,
      },
      signal: isOpenEnded ? wanted : withTimeLimit(CALL_LIMIT_MS, wanted),
    });
  }

  /** One question at a time. A call shares the open one, unless it needs a refresh that this one doesn't force. */
  async #freshToken(reason: string, isForced: boolean): Promise<string | null> {
    while (isForced && this.#question && !this.#question.isForced) await this.#question.answer;
    const params = { reason, minValidForMs: TOKEN_MARGIN_MS, ...(isForced && { forceRefresh: true }) };
    this.#question ??= {
      isForced,
      answer: this.main.ensureFreshSession(params).finally(() => {
        this.#question = undefined;
      }),
    };
    return this.#question.answer;
  }
}

/** The question goes on for the other calls that share it. */
function unlessAborted<Answer>(answer: Promise<Answer>, signal: AbortSignal): Promise<Answer> {
  return new Promise((resolve, reject) => {
    const giveUp = () => reject(signal.reason);
    signal.addEventListener("abort", giveUp);
    answer.then(resolve, reject).finally(() => signal.removeEventListener("abort", giveUp));
  });
}

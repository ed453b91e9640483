import { ModelError } from "../TurnModel.ts";
import type { TextsOf, Wording } from "../wording.ts";
import { type Complaint, complaintIn } from "./complaintIn.ts";
import { COMPLAINTS, ENDINGS, secondsToWaitIn } from "./serviceWords.ts";

/**
 * Each has its text in our own words: what a gateway says may quote the request, or the key. What to do stands in the
 * message itself, since pages keep a suggestion behind a button.
 */
type GatewayErrorCode = TextsOf<"modelFailures">;

const WORTH_RETRYING: GatewayErrorCode[] = [
  "MODEL_RATE_LIMITED",
  "MODEL_SERVICE_FAILED",
  "MODEL_LOADING",
  "MODEL_CONNECTION_LOST",
  "MODEL_ANSWER_UNREADABLE",
];

/** Becomes a `ModelError` where the user's language is known. */
export class GatewayFailure extends Error {
  /** As the service has asked. */
  retryAfterSeconds: number;
  /** What was too long is mostly the agent's instructions, which the user can't shorten. */
  isForInstructions = false;
  readonly #complaint: string;

  constructor(
    readonly code: GatewayErrorCode,
    complaint = "",
  ) {
    super(code);
    this.#complaint = complaint;
    this.retryAfterSeconds = secondsToWaitIn(complaint);
  }

  /** The same question may be answered yet, so what came with the failure is worth nothing. */
  get isAskedAgain(): boolean {
    return this.code === "CONTEXT_OVERFLOW" || WORTH_RETRYING.includes(this.code);
  }

  /** The service has refused the request for a reason that we don't know. */
  get isUnclear(): boolean {
    return this.code === "MODEL_REQUEST_REFUSED" && !this.complainsOf(COMPLAINTS.filtered);
  }

  complainsOf(words: RegExp): boolean {
    return words.test(this.#complaint);
  }

  toModelError(say: Wording): ModelError {
    const { code, retryAfterSeconds } = this;
    const retryable = WORTH_RETRYING.includes(code);
    const isFiltered = code === "MODEL_REQUEST_REFUSED" && !this.isUnclear;
    const text = this.isForInstructions ? "WINDOW_TOO_SMALL" : code;
    return new ModelError(say(`modelFailures.${text}`), { code, retryable, retryAfterSeconds, isFiltered });
  }
}

/** `sent`: the request, so that what is quoted of it doesn't count as the service's word. */
export function failureOfStatus(status: number, body: string, sent?: string): GatewayFailure {
  const complaint = complaintIn(body, sent);
  return new GatewayFailure(codeOf(status, complaint), `${complaint.codes} ${complaint.words}`);
}

/** A page for people is a website's, or a proxy's on the way. */
export const isWebsite = (body: string) => /^\s*</.test(body);

/** Of what came with a good status in an answer's place. */
export function failureOfStray(body: string): GatewayFailure {
  if (isWebsite(body)) return new GatewayFailure("MODEL_ADDRESS_WRONG");
  return /^\s*\{/.test(body) ? failureOfStatus(404, body) : new GatewayFailure("MODEL_CONNECTION_LOST");
}

/** Undefined for an answer that is whole. A word that we don't know may stand for anything, but for that. */
export function failureOfEnding(reason: string): GatewayFailure | undefined {
  if (ENDINGS.whole.test(reason)) return undefined;
  if (ENDINGS.atLengthLimit.test(reason)) return new GatewayFailure("MODEL_ANSWER_CUT_OFF");
  if (ENDINGS.windowFull.test(reason)) return new GatewayFailure("CONTEXT_OVERFLOW");
  // Whatever it is called. Some makers refuse each later request that holds the same.
  if (ENDINGS.filtered.test(reason)) return new GatewayFailure("MODEL_REQUEST_REFUSED", "content_filter");
  return new GatewayFailure("MODEL_SERVICE_FAILED");
}

function codeOf(status: number, { codes, words }: Complaint): GatewayErrorCode {
  if (status === 402) return "MODEL_QUOTA_EXHAUSTED";
  // The word of a proxy on the way.
  if (status === 407) return "MODEL_CONNECTION_LOST";
  // One that asks for more than a minute's share is never taken, however long it waits.
  if (status === 413 || COMPLAINTS.tooLarge.test(words)) return "CONTEXT_OVERFLOW";
  if (status === 429 && COMPLAINTS.minuteIsFull.test(words)) return "MODEL_RATE_LIMITED";
  // A service's own codes say more than its sentences.
  const told = codeOfWords(status, codes) ?? codeOfWords(status, words);
  if (told) return told;
  if (status === 401) return "MODEL_UNAUTHORIZED";
  if (status === 429) return "MODEL_RATE_LIMITED";
  if (status === 404 && !COMPLAINTS.noModel.test(words)) return "MODEL_ADDRESS_WRONG";
  if (status === 403 || status === 404) return "USER_TENANT_MODEL_UNAVAILABLE";
  return status >= 500 || status === 408 ? "MODEL_SERVICE_FAILED" : "MODEL_REQUEST_REFUSED";
}

function codeOfWords(status: number, said: string): GatewayErrorCode | undefined {
  if (COMPLAINTS.noCredit.test(said)) return "MODEL_QUOTA_EXHAUSTED";
  if (COMPLAINTS.wrongKey.test(said)) return "MODEL_UNAUTHORIZED";
  if (COMPLAINTS.notAllowed.test(said)) return "USER_TENANT_MODEL_UNAVAILABLE";
  if (status === 429) return undefined;
  if (COMPLAINTS.malformedCall.test(said)) return "MODEL_ANSWER_UNREADABLE";
  if (COMPLAINTS.noTools.test(said)) return "MODEL_WITHOUT_TOOLS";
  if (COMPLAINTS.filtered.test(said)) return "MODEL_REQUEST_REFUSED";
  if (status === 400 || status === 422) return COMPLAINTS.tooLong.test(said) ? "CONTEXT_OVERFLOW" : undefined;
  if (COMPLAINTS.tooOften.test(said)) return "MODEL_RATE_LIMITED";
  if (status >= 500 && COMPLAINTS.tooLong.test(said)) return "CONTEXT_OVERFLOW";
  return status === 503 && COMPLAINTS.isLoading.test(said) ? "MODEL_LOADING" : undefined;
}

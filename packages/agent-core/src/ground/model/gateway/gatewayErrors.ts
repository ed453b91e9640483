import { ModelError } from "../TurnModel.ts";
import type { TextsOf, Wording } from "../wording.ts";

/**
 * Each has its text in our own words: what a gateway says may quote the request, or the key. What to do stands in the
 * message itself, since pages keep a suggestion behind a button.
 */
type GatewayErrorCode = TextsOf<"modelFailures">;

const WORTH_RETRYING: GatewayErrorCode[] = [
  "MODEL_RATE_LIMITED",
  "MODEL_SERVICE_FAILED",
  "MODEL_CONNECTION_LOST",
  "MODEL_ANSWER_UNREADABLE",
];

/** Gateways share no codes, so their words are all that there is to go by. */
const WORDS = {
  tooLong:
    /context.(length|window|size|limit)|too many tokens|(prompt|input) is too long|exceeds? .{0,40}tokens|exceeds? max(imum)? length|range of input length|model token limit|maximum prompt length|max_seq_len/i,
  noCredit:
    /insufficient[_ ](user[_ ])?(quota|balance|credit|funds)|(余额|额度)不足|balance is (too low|insufficient)|credits (are|is) (depleted|used up)|(out of|used all available) credits|current_quota|arrearage|spend(ing)? limit/i,
  wrongKey: /(invalid|incorrect|wrong|expired) api.?key|api.?key.{0,20}(invalid|not valid|incorrect|expired)/i,
  noTools:
    /(not|that) support (tool|function)|(tools?|function)[ _-]?(use|call(ing)?|choice|param)?\W{0,2}(is |are )?(not (supported|enabled)|unsupported|requires)/i,
  /** In a 404: an address without such a service says nothing of a model. */
  noModel: /\bmodel\b|no endpoints found/i,
};

/** Becomes a `ModelError` where the user's language is known. */
export class GatewayFailure extends Error {
  /** As the service has asked. */
  retryAfterSeconds = 0;
  readonly #complaint: string;

  /** The complaint may quote the request, or the key: it is only searched, never shown or logged. */
  constructor(
    readonly code: GatewayErrorCode,
    complaint = "",
  ) {
    super(code);
    this.#complaint = complaint;
  }

  complainsOf(words: RegExp): boolean {
    return words.test(this.#complaint);
  }

  toModelError(say: Wording): ModelError {
    const { code, retryAfterSeconds } = this;
    const retryable = WORTH_RETRYING.includes(code);
    return new ModelError(say(`modelFailures.${code}`), { code, retryable, retryAfterSeconds });
  }
}

export function failureOfStatus(status: number, body: string): GatewayFailure {
  return new GatewayFailure(codeOf(status, body), body);
}

function codeOf(status: number, body: string): GatewayErrorCode {
  if (status === 402 || WORDS.noCredit.test(body)) return "MODEL_QUOTA_EXHAUSTED";
  if (status === 401 || WORDS.wrongKey.test(body)) return "MODEL_UNAUTHORIZED";
  if (status === 429) return "MODEL_RATE_LIMITED";
  if (WORDS.noTools.test(body)) return "MODEL_WITHOUT_TOOLS";
  if (status === 404 && !WORDS.noModel.test(body)) return "MODEL_ADDRESS_WRONG";
  if (status === 403 || status === 404) return "USER_TENANT_MODEL_UNAVAILABLE";
  if (status === 413 || WORDS.tooLong.test(body)) return "CONTEXT_OVERFLOW";
  return status >= 500 || status === 408 ? "MODEL_SERVICE_FAILED" : "MODEL_REQUEST_REFUSED";
}

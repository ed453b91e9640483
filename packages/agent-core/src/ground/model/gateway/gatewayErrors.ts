import { ModelError } from "../TurnModel.ts";
import type { Wording } from "../wording.ts";

type Sentence = [english: string, chinese: string];

const TRY_LATER: Sentence = ["Try again in a moment.", "请稍后重试。"];

/** In our own words: what a gateway says may quote the request, or the key. */
const ERRORS = {
  MODEL_NOT_CONFIGURED: {
    message: ["No address is set for the language model.", "尚未设置语言模型的地址。"],
    suggestion: [
      "Set DUNMERE_AI_GATEWAY_BASE_URL to an https address, or an http one on this computer.",
      "请将 DUNMERE_AI_GATEWAY_BASE_URL 设为 https 地址，或本机的 http 地址。",
    ],
  },
  MODEL_UNAUTHORIZED: {
    message: ["The model service didn't accept the sign-in or key.", "模型服务未接受当前的登录或密钥。"],
    suggestion: ["Sign in again, or check KORVANE_AI_KEY.", "请重新登录，或检查 KORVANE_AI_KEY。"],
  },
  MODEL_QUOTA_EXHAUSTED: {
    message: ["The credits for the model are used up.", "模型额度已用完。"],
    suggestion: [
      "Top up the account that the model runs on, or ask your administrator to.",
      "请为模型所用的账户充值，或联系管理员。",
    ],
  },
  MODEL_ADDRESS_WRONG: {
    message: ["No language model answers at this address.", "该地址上没有可用的语言模型服务。"],
    suggestion: [
      "Check DUNMERE_AI_GATEWAY_BASE_URL. Most addresses end in /v1.",
      "请检查 DUNMERE_AI_GATEWAY_BASE_URL，多数地址以 /v1 结尾。",
    ],
  },
  MODEL_WITHOUT_TOOLS: {
    message: [
      "This model can't use tools, and the agent works with them.",
      "该模型不支持工具调用，而智能体需要使用工具。",
    ],
    suggestion: [
      "Choose a model that can. On a server of your own, tools may have to be switched on.",
      "请选择支持工具调用的模型；自建服务可能需要先开启该功能。",
    ],
  },
  USER_TENANT_MODEL_UNAVAILABLE: {
    message: ["This model isn't available to you.", "你无法使用该模型。"],
    suggestion: ["Choose another model.", "请选择其他模型。"],
  },
  CONTEXT_OVERFLOW: {
    message: ["The session has grown too long for the model.", "会话内容超出了模型的长度上限。"],
    suggestion: ["Go on in a new session.", "请在新会话中继续。"],
  },
  MODEL_REQUEST_REFUSED: {
    message: ["The model service refused the request.", "模型服务拒绝了该请求。"],
    suggestion: ["Word it differently, or choose another model.", "请换一种说法，或选择其他模型。"],
  },
  MODEL_ANSWER_CUT_OFF: {
    message: ["The answer reached the model's length limit and is incomplete.", "回答达到模型的长度上限，内容不完整。"],
    suggestion: ["Ask it to go on, or for less at a time.", "请让它继续，或减少单次要求的内容。"],
  },
  MODEL_RATE_LIMITED: {
    message: ["The model service is getting too many requests.", "模型服务请求过多。"],
    suggestion: TRY_LATER,
    retryable: true,
  },
  MODEL_SERVICE_FAILED: {
    message: ["The model service has failed.", "模型服务出现故障。"],
    suggestion: TRY_LATER,
    retryable: true,
  },
  MODEL_CONNECTION_LOST: {
    message: ["The connection to the model service failed or broke off.", "与模型服务的连接失败或已中断。"],
    suggestion: ["Check your network and try again.", "请检查网络后重试。"],
    retryable: true,
  },
  MODEL_ANSWER_UNREADABLE: {
    message: ["The model's answer was empty or couldn't be read.", "模型的回答为空或无法解析。"],
    suggestion: TRY_LATER,
    retryable: true,
  },
} satisfies Record<string, { message: Sentence; suggestion: Sentence; retryable?: true }>;

type GatewayErrorCode = keyof typeof ERRORS;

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

  /** What to do stands in the message itself: pages keep a suggestion behind a button. */
  toModelError(say: Wording): ModelError {
    const { message, suggestion, ...rest }: { message: Sentence; suggestion: Sentence } = ERRORS[this.code];
    const { code, retryAfterSeconds } = this;
    const told = say(`${message[0]} ${suggestion[0]}`, message[1] + suggestion[1]);
    return new ModelError(told, { ...rest, code, retryAfterSeconds });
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

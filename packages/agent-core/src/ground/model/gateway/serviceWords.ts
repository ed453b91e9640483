/**
 * What services say, and what it means. They share no codes, so their words are all that there is to go by. A
 * complaint may quote the key: it is only searched, never shown or logged.
 */
export const COMPLAINTS = {
  tooLong:
    /context.(length|window|size|limit)|too many tokens|(prompt|input) is too long|exceeds? .{0,40}tokens|exceeds? max(imum)? length|range of input length|model token limit|maximum prompt length|max_seq_len|n_ctx/i,
  /** Alibaba's words for a minute's share are those of others for an empty account. */
  minuteIsFull: /#token-limit|(?<!(free|hour|week|month) )allocated quota exceeded/i,
  /** Also of a plan that allows so much in five hours, a week or a month. */
  noCredit:
    /insufficient[_ ](user[_ ])?(quota|balance|credit|funds)|(余额|额度)(不足|已用尽)|set inference limit|free tier .{0,30}exhausted|欠费|overdue|balance is (too low|insufficient)|credits (are|is) (depleted|used up)|(out of|used all available) credits|current_quota|arrearage|spend(ing)? limit|usage (limit|quota)|monthly limit exhausted|使用上限|(free|hour|week|month) allocated quota/i,
  wrongKey:
    /(invalid|incorrect|wrong|expired) api.?key|api.?key.{0,20}(invalid|not valid|incorrect|expired)|login fail/i,
  tooOften: /\brate.?limit|too many requests/i,
  tooLarge: /request too large/i,
  noTools:
    /(not|that) support (tool|function)|(tools?|function)[ _-]?(use|call(ing)?|choice|param)?\W{0,2}(is |are )?(not (supported|enabled)|unsupported|requires)|use \/v1\/responses/i,
  /** In a 404: an address without such a service says nothing of a model. */
  noModel: /\bmodel\b|no endpoints found/i,
  notAllowed:
    /organization must be verified|model_not_found|无可用渠道|no available channel|模型不存在|unknown model|model (does )?not exist/i,
  /** Of a server that has only just been started. */
  isLoading: /\bloading model|model.{0,100} (is|being) (currently |still )?load(ing|ed)/i,
  /** The model's own mistake: it may do better when asked again. */
  malformedCall: /tool_use_failed|failed to call a function/i,
  filtered:
    /data_?inspection_?failed|inappropriate content|content.?(filter|policy)|violat(es?|ing) .{0,20}(guidelines|policy)|content exists risk|new_sensitive|sensitive.?(content|information|words)|敏感内容/i,
  noPictures:
    /\b(support|accept)s? (image|vision|picture)|(image|vision)( input| content)?s? (is|are) not (supported|enabled)|variant .?image_url|content must be a string|only supported by certain models|not a (multimodal|vision)|at most 0 image/i,
  /** Also in the codes of GitHub's and Azure's. */
  atResponses: /\bv1\/responses\b|unsupported_api_for_model|OperationNotSupported/,
  /** Signed ones hold only after the very words that they came after, and encrypted ones only for one account. */
  outdatedThoughts:
    /invalid .?signature|thinking.{1,60}cannot be modified|encrypted content.{1,120}(verified|decrypted)/i,
  missesField: /missing|must be (passed|sent|provided|included)|required/i,
};

/**
 * How models write a call when they forget how to make one, or when their server doesn't read it: between marks, each
 * maker's own, or as the JSON with which the answer begins.
 */
export const WRITTEN_CALL =
  /DSML|<[|｜]?(minimax:)?tool.?call|\[TOOL_CALL|<(function=|invoke |\|open\|>)|\bto=functions\.|^\s*(`{3}\w*\s*)?\{\s*"name":\s*"[^"]+",\s*"(arguments|parameters)":/;

/** Why an answer has ended. Any other word is that of a failure. */
export const ENDINGS = {
  whole: /^(stop|stop_sequence|end_turn|eos|eos_token|complete|completed|normal|tool_calls?|tool_use|function_call)$/,
  atLengthLimit: /^(length|max_tokens|max_output_tokens)$/,
  windowFull: /context_(window|length)|^model_length$/,
  filtered: /content_filter|refus|safety|sensitive|prohibited|recitation|blocklist|guardrail/,
};

const WAIT =
  /(?:retry|try again) (?:in|after) (?:(\d+) ?h(?:ours?)? ?)?(?:(\d+) ?m(?:in(?:utes?)?)?(?!s) ?)?(?:([\d.]+) ?s)?/i;

/** Such as in "Please try again in 1m26.4s". 0 when it asks for none. */
export function secondsToWaitIn(complaint: string): number {
  const [, hours = 0, minutes = 0, seconds = 0] = WAIT.exec(complaint) ?? [];
  return Math.ceil(Number(hours) * 3_600 + Number(minutes) * 60 + Number(seconds)) || 0;
}

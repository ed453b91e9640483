const BEARER_TOKEN = /\b(bearer)\s+[\w.~+/=-]{8,}/gi;
// Also at the end of a longer name, as in an address's "access_token=".
const SECRET_ASSIGNMENT = /(token|secret|password|authorization|api[_-]?key)\s*[=:]\s*\S+/gi;
// Details reach a log line as JSON, where a quote stands between the word and its colon.
const SECRET_JSON_FIELD =
  /("[\w-]{0,40}(?:token|secret|password|authorization|api[_-]?key)"\s*:\s*)"(?:[^"\\]|\\.)*"/gi;
// The look-behind keeps a long word from being scanned again from each of its letters.
const EMAIL_ADDRESS = /(?<![\w.%+-])[\w.%+-]+@[a-z\d.-]+\.[a-z]{2,}/gi;
const WEB_TOKEN = /\beyJ[\w-]*\.[\w-]+\.[\w-]+/g;
const MOBILE_NUMBER = /\b1[3-9]\d{9}\b/g;

/** Whether a field's name says that its value is a secret. */
export function isSecretKey(key: string): boolean {
  return /(token|secret|password|authorization|api[_-]?key)$/i.test(key);
}

/** Hides bearer tokens and whatever is assigned to a word such as "password". */
export function maskSecrets(text: string): string {
  return text
    .replace(BEARER_TOKEN, "$1 [redacted]")
    .replace(SECRET_ASSIGNMENT, "$1=[redacted]")
    .replace(SECRET_JSON_FIELD, '$1"[redacted]"');
}

/** For every text that leaves the machine: hides secrets, the home folder, e-mail addresses and mobile numbers. */
export function maskOutgoingText(text: string, homeDir = ""): string {
  return maskSecrets(maskHomeDir(text, homeDir))
    .replace(EMAIL_ADDRESS, "***@***")
    .replace(MOBILE_NUMBER, "***********")
    .replace(WEB_TOKEN, "***");
}

function maskHomeDir(text: string, homeDir: string): string {
  if (homeDir.length <= 1) return text;
  // JSON doubles a path's backslashes; a stack trace names files by address, with slashes and percent signs.
  const withSlashes = homeDir.replaceAll("\\", "/");
  const spellings = new Set([homeDir, homeDir.replaceAll("\\", "\\\\"), withSlashes, encodeURI(withSlashes)]);
  return [...spellings].reduce((masked, spelling) => masked.replaceAll(spelling, "~"), text);
}

/*
 * Copies log details down to an allowlist, judging each field by its key and value together. An
 * error, or a plain object shaped like one, is first reduced to a summary, and the resulting
 * fields then pass the same filter as ordinary details. A field that fails is dropped without a
 * trace, so a new key or a new text stays out of the log until the tables here name it. Nested
 * objects and arrays never pass.
 */
import { OPERATION_NAMES } from "#shared/browser-mode/operationNames.ts";
import { summarizeError } from "#shared/logging/summarizeError.ts";

const STAGES = [
  "requesting-permission",
  "preparing-browser-plugins",
  "syncing-browser-data",
  "starting-secure-tunnel",
  "checking-browser-kernel",
  "launching-browser",
];
const CLOSE_SOURCES = [
  "user_request",
  "agent_request",
  "extension_last_tab",
  "native_window_closed",
  "backend_policy",
  "profile_clear",
  "application_shutdown",
  "process_exit",
];
/**
 * At most 64 characters, beginning with a capital: ECONNRESET passes, while a sentence or a
 * lower-case code doesn't.
 */
const ERROR_CODE = /^[A-Z][A-Z\d_]{0,63}$/;
/**
 * One to 63 characters with no hyphen at either end. As \w stands for letters, digits and the
 * underscore, an underscore passes too.
 */
const HOST_LABEL = String.raw`\w([\w-]{0,61}\w)?`;
const IP_ADDRESS = String.raw`[\dA-Fa-f:.]{2,45}`;
/**
 * The lookahead caps the whole text at 253 characters, which the label pattern can't do alone. A
 * host with a port, such as example.com:443, fails because a label holds no colon.
 */
const HOST = new RegExp(String.raw`^(?=.{1,253}$)(${HOST_LABEL}(\.${HOST_LABEL})*|${IP_ADDRESS}|\[${IP_ADDRESS}\])$`);

/** Keys that may hold a text, with the texts that each may hold. */
const TEXT_KEYS: Record<string, RegExp | string[]> = {
  operation: OPERATION_NAMES,
  lifecycleId: /^[\da-f]{8}-[\da-f]{4}-[1-8][\da-f]{3}-[89ab][\da-f]{3}-[\da-f]{12}$/i,
  runtimeKind: ["store", "direct"],
  stage: STAGES,
  failureStage: [...STAGES, "unknown"],
  triggerSource: ["manual_click", "agent_auto_open"],
  closeSource: CLOSE_SOURCES,
  runtimeCloseSource: [...CLOSE_SOURCES, "runtime_cleanup"],
  backendCloseReason: [
    "ACCOUNT_DELETED",
    "PERMISSION_REVOKED",
    "SESSION_LIMIT_EXCEEDED",
    "PROXY_DEVICE_CHANGED",
    "PROXY_DEVICE_EXPIRED",
    "none",
  ],
  closeCause: ["last_window_closed"],
  errorCode: ERROR_CODE,
  causeCode: ERROR_CODE,
  errorName: /^[A-Za-z][A-Za-z\d]{0,63}$/,
  signal: /^SIG[A-Z\d]+$/,
  runtimeStatus: ["absent", "launching", "running", "closing"],
  rejectionCause: ["launches_blocked", "runtime_already_active"],
  cancellationCause: ["launch_cancelled"],
  commandOutcome: ["completed", "failed", "timed_out"],
  requestId: /^main-network:\d+:\d+$/,
  tunnelId: /^(traffic|tunnel):\d+:\d+$/,
  tunnelCloseSource: ["client", "target", "runtime_stop"],
  method: ["GET", "POST", "PUT", "PATCH", "DELETE"],
  outcome: ["success", "http_error", "network_error", "timeout"],
  source: ["primary", "fallback-platform", "none"],
  hostname: HOST,
  version: /^[A-Za-z\d][\w.-]{0,31}$/,
  errorCategory: [
    "dns",
    "timeout",
    "connection_refused",
    "connection_reset",
    "tls",
    "pop_connect",
    "routing",
    "connect",
    "tunnel",
    "upstream_http",
    "upstream_response",
    "network",
    "unknown",
  ],
  protocol: ["HTTP", "CONNECT"],
  route: ["DIRECT", "PROXY"],
  networkStage: ["route_connect", "http_forward", "upstream_response", "tunnel", "tunnel_established", "tunnel_closed"],
  tunnelOutcome: ["closed", "failed", "cancelled", "runtime_closed"],
};

/** Keys that may hold only a number or a flag. */
const PLAIN_KEYS = new Set([
  "pid",
  "status",
  "statusCode",
  "code",
  "port",
  "browserServerPort",
  "localProxyPort",
  "popPort",
  "durationMs",
  "activeMs",
  "count",
  "managedCredentialCount",
  "restoredCredentialCount",
  "extensionExists",
  "extensionManifestExists",
  "required",
  "resolvedUser",
  "hasSessionClaim",
  "previousVersion",
  "latestVersion",
  "ruleCount",
  "hasCachedPack",
  "hasEtag",
  "processPid",
  "exitCode",
  "expected",
  "hasCdpConnection",
  "forcedTermination",
  "retryable",
  "attempt",
  "managedExtensionCount",
  "gracefulWaitMs",
  "cleanupSucceeded",
  "candidateProcessCount",
  "commandCompleted",
  "processExited",
  "heartbeatValid",
  "requestSizeBytes",
  "responseSizeBytes",
  "sentBytes",
  "receivedBytes",
  "timedOut",
  "upstreamStatusCode",
  "connectDurationMs",
  "tunnelDurationMs",
  "initialDataBytes",
  "closeHadError",
  "clientEnded",
  "targetEnded",
  "suppressedCount",
  "cookieCount",
  "hasContext",
  "hasCurrentUser",
  "platformCount",
  "chatServerReady",
]);

/**
 * Null passes under these keys alone, whichever table they are in; elsewhere it removes the field.
 */
const NULLABLE_KEYS = new Set(["exitCode", "signal", "errorCode", "causeCode", "port"]);

/** Keeps only the fields that are known to name no store, page or person. */
export function sanitizeBrowserLogDetails(details: unknown): Record<string, unknown> {
  if (typeof details !== "object" || details === null || Array.isArray(details)) return {};
  // An Error's own message and stack aren't enumerable, so a spread would lose them; hence the
  // separate branch for real errors.
  const fields = details instanceof Error ? summarizeError(details) : summarizeIfError({ ...details });
  return Object.fromEntries(Object.entries(fields).filter(([key, value]) => isAllowed(key, value)));
}

/**
 * Catches an error that has become a plain object. With name "TypeError", a message, a stack and
 * errorCode "ECONNRESET", the result is errorName "TypeError", that errorCode and a null
 * causeCode; message, stack and further fields are gone.
 */
function summarizeIfError(fields: Record<string, unknown>): object {
  const { name, message, errorCode = null, causeCode = null } = fields;
  const looksLikeError = typeof name === "string" && typeof message === "string" && "stack" in fields;
  return looksLikeError ? { errorName: name, errorCode, causeCode } : fields;
}

function isAllowed(key: string, value: unknown): boolean {
  // Without the check for an own key, a field called "constructor" would find the inherited
  // function and be taken for a listed one.
  const texts = Object.hasOwn(TEXT_KEYS, key) ? TEXT_KEYS[key] : undefined;
  // The patterns carry no g flag, so test() keeps no position between calls. A text under a key
  // from PLAIN_KEYS has no entry here and is refused.
  if (typeof value === "string") return texts instanceof RegExp ? texts.test(value) : !!texts?.includes(value);
  if (value === null) return NULLABLE_KEYS.has(key);
  // Keys with listed texts may hold a number or a flag as well, except operation: errorCode 5
  // stays, operation 5 goes. Number.isFinite turns away NaN, infinities, undefined and objects.
  if (key === "operation" || !(texts || PLAIN_KEYS.has(key))) return false;
  return typeof value === "boolean" || Number.isFinite(value);
}

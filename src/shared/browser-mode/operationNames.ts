/** Of the requests to the browser-management service. */
export const OPERATION_NAMES = [
  "browser-management",
  "stores:list",
  "stores:list-for-launch",
  "stores:list-for-runtime-watch",
  "access-check",
  "runtime-sessions:create",
  "runtime-sessions:release",
  "runtime-sessions:heartbeat",
  "launch-config",
  "cookies:get",
  "cookies:put",
  "passkeys:create",
  "passkeys:validity-snapshot",
  "passkeys:events",
  "passkeys:delete",
  "runtime-access",
  "runtime-events",
  "autofill-rules:get",
  "domain-check",
];

/** Logs name a request from a fixed list, so that no id gets into them by way of its name. */
export function operationNameOf(logName = ""): string {
  const name = /^(runtime-access|runtime-events):/.exec(logName)?.[1] ?? logName;
  return OPERATION_NAMES.includes(name) ? name : "browser-management";
}

import { isPlainObject } from "@korvane/protocol";
import { firstText } from "#shared/looseRecords.ts";

const NEEDS_ENV_ID =
  /^(POST .*\/v1\/browser-envs\/[^/]+\/self-check\/start|PUT .*\/v1\/browser-envs\/[^/]+\/fingerprint-baseline)$/;

/** The body to forward: the security-check page knows its store, but not the environment that runs. */
export function injectSelfCheckEnvId(
  url: string,
  method: string,
  body: string | undefined,
  envId: string,
): string | undefined {
  try {
    if (!NEEDS_ENV_ID.test(`${method} ${new URL(url, "http://localhost").pathname}`)) return body;
    const fields: unknown = body ? JSON.parse(body) : {};
    return isPlainObject(fields) && !firstText(fields, "envId") ? JSON.stringify({ ...fields, envId }) : body;
  } catch {
    // What can't be read is the service's to refuse.
    return body;
  }
}

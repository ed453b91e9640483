/*
 * Builds the HTTP short forms around one request function, which gets a finished config from each
 * of them and whose promise they return unchanged.
 */
import type { ApiRequestConfig } from "./sendRequest.ts";

export type HttpVerbs<Config extends ApiRequestConfig, Result> = ReturnType<typeof httpVerbs<Config, Result>>;

/** `request` and its five short forms. */
export function httpVerbs<Config extends ApiRequestConfig, Result>(
  request: (config: ApiRequestConfig & Partial<Config>) => Promise<Result>,
) {
  // `url` and `method` come after the spread, so options can't replace them.
  const withoutBody =
    (method: string) =>
    (url: string, options: Partial<Config> = {}) =>
      request({ ...options, url, method });
  // `data` also wins over the options, even when it is left out and so undefined.
  const withBody =
    (method: string) =>
    (url: string, data?: unknown, options: Partial<Config> = {}) =>
      request({ ...options, url, method, data });
  return {
    request,
    get: withoutBody("GET"),
    delete: withoutBody("DELETE"),
    post: withBody("POST"),
    put: withBody("PUT"),
    patch: withBody("PATCH"),
  };
}

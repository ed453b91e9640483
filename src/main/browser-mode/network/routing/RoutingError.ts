const MESSAGES = {
  CONTEXT_CHANGED: "Routing authentication context changed",
  REQUEST_CANCELLED: "Routing request cancelled",
  REQUEST_TIMED_OUT: "Routing pack request cancelled",
  VERSION_REQUEST_FAILED: "Routing version request failed",
  VERSION_DECREASED: "Routing version decreased",
  PACK_REQUEST_FAILED: "Routing pack request failed",
  PACK_OLDER_THAN_REPORTED: "Routing pack is older than the reported version",
  INVALID_CONTENT_TYPE: "Invalid routing response content type",
  RESPONSE_TOO_LARGE: "Routing response too large",
  EMPTY_RESPONSE: "Empty routing response",
  INVALID_RESPONSE: "Invalid routing pack response",
  INVALID_STATUS: "Invalid routing pack response status",
  INVALID_RULE: "Invalid routing pack rule",
  INVALID_RULE_DOMAIN: "Invalid traffic routing rule domain",
  INVALID_DIGEST: "Invalid routing pack digest",
  NOT_MODIFIED_WITHOUT_PACK: "304 without an active pack",
  UNCHANGED_WITHOUT_PACK: "Unchanged version without an active pack",
  PACK_VERSION_DECREASED: "Routing pack version decreased",
  PACK_CHANGED_IN_PLACE: "Routing pack changed without a new version",
};

/** Why no routing pack was taken. */
export class RoutingError extends Error {
  override readonly name = "RoutingError";

  constructor(readonly code: keyof typeof MESSAGES) {
    super(MESSAGES[code]);
  }
}

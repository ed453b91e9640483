const CODE_PREFIXES = /^(?:[A-Z][A-Z0-9]*(?:_[A-Z0-9]+)*:\s*)+/;

/** The agent's messages begin with a code that says nothing to people: "BOARD_LIMIT_EXCEEDED: You can keep …". */
export function stripErrorCodePrefix(message: string): string {
  return message.replace(CODE_PREFIXES, "") || message;
}

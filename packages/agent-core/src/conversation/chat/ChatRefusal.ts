/** A request that the agent won't take. The asker gets code and message; nothing has changed. */
export class ChatRefusal extends Error {
  constructor(
    readonly code: string,
    message: string,
    readonly retryable = false,
  ) {
    super(message);
  }
}

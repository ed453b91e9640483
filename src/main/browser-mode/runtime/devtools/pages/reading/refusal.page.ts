/** The browser describes an error by its stack, and the lines of this script would help no caller. */
export function refusal(reason: string): Error {
  const error = new Error(reason);
  error.stack = String(error);
  return error;
}

/** The bridge comes whole or not at all. Without it the page can only say that it can't start. */
export function hasBridge(): boolean {
  return Object.hasOwn(window, "authAPI");
}

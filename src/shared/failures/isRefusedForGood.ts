/** Whether a service refused the content itself: sent again it would fail again, and hold up all behind it. */
export function isRefusedForGood(status: number): boolean {
  return status === 400 || status === 413 || status === 422;
}

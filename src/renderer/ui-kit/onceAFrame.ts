/** A window that is minimized or covered gets no frames. */
const LATEST_MS = 100;

/** However often `request` is called, the work is done once, before the next frame is drawn. */
export function onceAFrame(work: () => void): { request(): void; cancel(): void } {
  let due: { frame: number; timer: ReturnType<typeof setTimeout> } | undefined;
  function cancel(): void {
    if (!due) return;
    cancelAnimationFrame(due.frame);
    clearTimeout(due.timer);
    due = undefined;
  }
  function run(): void {
    cancel();
    work();
  }
  function request(): void {
    due ??= { frame: requestAnimationFrame(run), timer: setTimeout(run, LATEST_MS) };
  }
  return { request, cancel };
}

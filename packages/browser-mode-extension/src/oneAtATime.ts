/** Runs the work now, or once more after the run that is under way, however often it is asked for meanwhile. */
export function oneAtATime(work: () => Promise<unknown>): () => void {
  let latest: Promise<unknown> = Promise.resolve();
  let isWaiting = false;
  return () => {
    if (isWaiting) return;
    isWaiting = true;
    latest = latest
      .then(() => {
        isWaiting = false;
        return work();
      })
      .catch(console.warn);
  };
}

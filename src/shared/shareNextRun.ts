/** Whoever calls gets the result of a run that begins after the call. All who wait meanwhile share it. */
export function shareNextRun<Result>(run: () => Promise<Result>): () => Promise<Result> {
  let next: Promise<Result> | undefined;
  let last: Promise<unknown> = Promise.resolve();
  return () => {
    if (!next) {
      next = last.then(() => {
        next = undefined;
        return run();
      });
      last = next.catch(() => {});
    }
    return next;
  };
}

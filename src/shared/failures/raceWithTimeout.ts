/** The work's result; false when it fails or takes too long. Never rejects, and leaves no timer behind. */
export async function raceWithTimeout<Result>(work: () => Promise<Result>, timeoutMs = 2000): Promise<Result | false> {
  let timer: ReturnType<typeof setTimeout> | undefined;
  const timeout = new Promise<false>((resolve) => {
    timer = setTimeout(resolve, timeoutMs, false);
  });
  try {
    return await Promise.race([work(), timeout]);
  } catch {
    return false;
  } finally {
    clearTimeout(timer);
  }
}

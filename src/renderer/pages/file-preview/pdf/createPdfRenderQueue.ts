/** Nothing waits for a job, so it must deal with its failure itself. */
export type RenderJob = () => Promise<void>;

/** Adds a job, and gives what takes it back while it hasn't begun. */
export type ScheduleRender = (job: RenderJob) => () => void;

const AT_ONCE = 2;

/** Runs jobs in their order, so few at a time that what the reader has scrolled past is taken back in time. */
export function createPdfRenderQueue(): ScheduleRender {
  const waiting = new Set<RenderJob>();
  let running = 0;

  function startNext(): void {
    const [job] = waiting;
    if (!job || running === AT_ONCE) return;
    waiting.delete(job);
    running++;
    const end = () => {
      running--;
      startNext();
    };
    Promise.resolve().then(job).then(end, end);
  }

  return (job) => {
    waiting.add(job);
    startNext();
    return () => waiting.delete(job);
  };
}

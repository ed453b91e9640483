import { type DevToolsSession, ignoreDevToolsError } from "../devtools/DevToolsPipe.ts";
import type { TraceEvent } from "../devtools/protocol.ts";

/** Finds the process that runs a page. */
export class ProcessIds {
  #lastTrace: Promise<unknown> = Promise.resolve();

  constructor(private readonly browser: DevToolsSession) {}

  async of(page: DevToolsSession, frameId: string): Promise<number | undefined> {
    const all = await this.browser.send("SystemInfo.getProcessInfo").catch(ignoreDevToolsError);
    const [only, ...others] = all?.processInfo.filter(({ type }) => type === "renderer") ?? [];
    return others.length === 0 ? only?.id : this.#fromTrace(page, frameId);
  }

  /** Nothing but the head of a trace tells which of several it is, and a browser makes one trace at a time. */
  #fromTrace(page: DevToolsSession, frameId: string): Promise<number | undefined> {
    const found = this.#lastTrace.then(async () => {
      const events = await trace(page).catch(ignoreDevToolsError);
      const frames = events?.find(({ name }) => name === "TracingStartedInBrowser")?.args?.data?.frames;
      return frames?.find(({ frame }) => frame === frameId)?.processId;
    });
    this.#lastTrace = found;
    return found;
  }
}

async function trace(page: DevToolsSession): Promise<TraceEvent[]> {
  const events: TraceEvent[] = [];
  const collect = ({ value }: { value: TraceEvent[] }) => events.push(...value);
  let finish = () => {};
  const finished = new Promise<void>((resolve) => {
    finish = resolve;
  });
  page.on("Tracing.dataCollected", collect);
  page.on("Tracing.tracingComplete", finish);
  page.on("detached", finish);
  try {
    await page.send("Tracing.start", {
      traceConfig: { includedCategories: ["disabled-by-default-devtools.timeline"], excludedCategories: ["*"] },
    });
    await page.send("Tracing.end");
    await finished;
    return events;
  } finally {
    page.off("Tracing.dataCollected", collect);
    page.off("Tracing.tracingComplete", finish);
    page.off("detached", finish);
  }
}

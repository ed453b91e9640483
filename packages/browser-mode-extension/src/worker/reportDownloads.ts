import { tellServer } from "../browserServer.ts";
import { chrome } from "../chrome.ts";

/** Tells the application when a download begins, gets its file and ends. */
export function reportDownloads(): void {
  const { downloads } = chrome;
  // In order, so that no download is "in_progress" again after its end.
  let reported = tellServer("/extension-diagnostics", { downloadsApiAvailable: Boolean(downloads) }).catch(
    console.warn,
  );

  async function report(id: number): Promise<void> {
    for (const { finalUrl, filename, state, error } of (await downloads?.search({ id })) ?? []) {
      await tellServer("/download-event", { id, url: finalUrl, filename, state, error });
    }
  }
  function reportInTurn(id: number): void {
    reported = reported.then(() => report(id)).catch(console.warn);
  }

  // The browser also announces the downloads of earlier days, as it reads its history.
  downloads?.onCreated.addListener(({ id, state }) => state === "in_progress" && reportInTurn(id));
  downloads?.onChanged.addListener(({ id, state, filename }) => (state || filename) && reportInTurn(id));
}

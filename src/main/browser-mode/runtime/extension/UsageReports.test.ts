import { expect, test, vi } from "vitest";
import type { OpenStore } from "../stores/OpenStore.ts";
import { UsageReports } from "./UsageReports.ts";

const META = { store_id: "s1", store_name: "Acme US", platform: "amazon" };

function startReports() {
  const info = { storeName: "Acme US", platform: "amazon", site: "", loginUrl: "https://seller.example/signin" };
  const stores = new Map([["s1", { info, session: { sessionId: "r1" } } as OpenStore]]);
  const spies = { track: vi.fn(), sendSummary: vi.fn(() => true), logBrowserMode: vi.fn() };
  const reports = new UsageReports({
    ...spies,
    hasRuntime: (target) => target.kind === "direct" || stores.has(target.storeId),
    getStore: (storeId) => stores.get(storeId),
  });
  return { ...spies, reports, stores };
}

test("events name their store, and pass on nothing else that the extension sent", () => {
  const { reports, track } = startReports();
  const translation = { sourceLang: "de", targetLang: "en", inputLength: 3, text: "Tee" };
  for (const storeId of ["s1", "__direct__", undefined]) reports.forwardTranslationStarted({ ...translation, storeId });
  reports.forwardTabsShared({ storeId: "__direct__", pageRefCount: 1 });
  reports.forwardAskKorvaneSubmitted({ storeId: "", inputLength: 2 });
  const translated = { source_lang: "de", target_lang: "en", input_length: 3 };
  expect(track.mock.calls.map(([, properties]) => properties)).toStrictEqual([
    { browser_variant: "store", ...META, ...translated },
    { browser_variant: "direct", ...translated },
    translated,
    { store_id: "__direct__", page_ref_count: 1 },
    { input_length: 2 },
  ]);
});

test("the marketplace counts as entered once in a store's life, on the login's host and port", () => {
  const { reports, track, stores } = startReports();
  const visit = (url: string) => reports.reportChannelConsoleEnteredIfMatched("s1", url);
  for (const url of ["nonsense", "https://seller.example:8443/", "https://other.example/"]) visit(url);
  expect(track).not.toHaveBeenCalled();
  visit("https://seller.example/a");
  visit("https://seller.example/b");
  expect(track.mock.calls).toEqual([["brower_channel_console_entered", META]]);
  stores.set("s1", { ...stores.get("s1") } as OpenStore);
  visit("https://seller.example/");
  expect(track).toHaveBeenCalledTimes(2);
});

test("active time reaches the window only for a browser that runs", () => {
  const { reports, sendSummary, logBrowserMode } = startReports();
  const time = { activeMs: 5, startedAt: "then", endedAt: "now" };
  reports.forwardUsageSummary({ ...time, storeId: "s1", activeMs: 0 });
  reports.forwardUsageSummary({ ...time, storeId: "s2" });
  reports.forwardUsageSummary({ ...time, storeId: "s1" });
  const store = { storeId: "s1", runtimeSessionId: "r1", storeName: "Acme US", platform: "amazon" };
  expect(sendSummary.mock.calls).toStrictEqual([[{ target: { kind: "store", storeId: "s1" }, ...time, ...store }]]);
  expect(logBrowserMode.mock.calls.filter(([level]) => level === "warn").map(([, line]) => line)).toEqual([
    "[browser-mode] usage summary dropped: runtime not found",
  ]);
});

import { PassThrough } from "node:stream";
import { afterEach, expect, test, vi } from "vitest";
import { closeTarget } from "./closeTarget.ts";
import { DevToolsPipe } from "./DevToolsPipe.ts";

afterEach(() => void vi.useRealTimers());

test("a page that Chromium left open is closed again until it has gone", () => {
  vi.useFakeTimers();
  const output = new PassThrough();
  const pipe = new DevToolsPipe(new PassThrough(), output);
  const page = pipe.session("page");
  const asked = () => String(output.read() ?? "").split("Target.closeTarget").length - 1;
  closeTarget(pipe.browser, page, "t1");
  expect(asked()).toBe(1);
  vi.advanceTimersByTime(700);
  expect(asked()).toBe(2);
  page.detach();
  vi.advanceTimersByTime(60_000);
  expect(asked()).toBe(0);
});

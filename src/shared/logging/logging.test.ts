import { expect, test } from "vitest";
import { LogRateLimiter } from "./LogRateLimiter.ts";
import { maskOutgoingText } from "./masking.ts";
import { serializeLogDetails } from "./serializeLogDetails.ts";
import { summarizeError } from "./summarizeError.ts";

test.each([
  ["sent BEARER abc.def-123 twice", "sent BEARER [redacted] twice"],
  ["Password : hunter2 and api-key=k1", "Password=[redacted] and api-key=[redacted]"],
  ['{"refreshToken":"r\\"1","tokenCount":3}', '{"refreshToken":"[redacted]","tokenCount":3}'],
  ["GET /a?access_token=t1 { clientSecret: 's' }", "GET /a?access_token=[redacted] { clientSecret=[redacted] }"],
  ["for ann.lee+x@acme.example, 13812345678", "for ***@***, ***********"],
  ["got eyJhbGc.eyJzdWI.c2ln back", "got *** back"],
  [
    String.raw`C:\Users\ann\a {"p":"C:\\Users\\ann\\b"} file:///C:/Users/ann/c`,
    String.raw`~\a {"p":"~\\b"} file:///~/c`,
  ],
  [
    "token refreshed at 1798282800000 by korvane-desktop@0.1.0",
    "token refreshed at 1798282800000 by korvane-desktop@0.1.0",
  ],
])("%s leaves the machine as %s", (text, masked) => {
  expect(maskOutgoingText(text, String.raw`C:\Users\ann`)).toBe(masked);
});

test("a home folder with a blank or a Chinese name is masked in a stack trace too", () => {
  const frame = `at run (${new URL("file:///Users/张 三/app/main.js")}:1:2)`;
  expect(maskOutgoingText(frame, "/Users/张 三")).toBe("at run (file://~/app/main.js:1:2)");
});

test("a line of megabytes is masked without stalling", () => {
  const text = "a".repeat(3_000_000);
  expect(maskOutgoingText(text)).toHaveLength(text.length);
});

test("an error's summary holds names and codes only", () => {
  const chain = [6, 5, 4, 3, 2, 1, 0].reduce<unknown>(
    (cause, depth) => Object.assign(new Error("private", { cause }), { code: depth === 5 ? "no code" : `e${depth}` }),
    undefined,
  );
  const circular = Object.assign(new TypeError(), { name: "Ann's error", code: "OWN" });
  circular.cause = circular;
  expect([chain, circular, "text"].map(summarizeError)).toEqual([
    { errorName: "Error", errorCode: "E0", causeCode: "E4" },
    { errorName: "Error", errorCode: "OWN", causeCode: null },
    { errorName: "UnknownError", errorCode: null, causeCode: null },
  ]);
});

test("details become plain JSON whatever they hold", () => {
  const child = { id: 1 };
  expect(serializeLogDetails({ a: child, b: child, run() {}, error: new RangeError("far") })).toEqual({
    a: child,
    b: "[Circular]",
    error: { name: "RangeError", message: "far", stack: expect.any(String), errorCode: null, causeCode: null },
  });
  expect([10n, undefined].map(serializeLogDetails)).toEqual(["10", undefined]);
});

test("the limiter tells how many lines it held back", () => {
  let now = 0;
  const limiter = new LogRateLimiter(60_000, () => now);
  const answers = [0, 1, 59_999, 60_000].map((time) => {
    now = time;
    return limiter.shouldLog("cookies");
  });
  expect(answers).toEqual([{ suppressedCount: 0 }, null, null, { suppressedCount: 2 }]);
  limiter.reset("cookies");
  expect(limiter.shouldLog("cookies")).toEqual({ suppressedCount: 0 });
});

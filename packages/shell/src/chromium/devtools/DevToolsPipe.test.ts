/*
 * Puts in-memory streams in the browser's place to check how commands are numbered, answers
 * reassembled and oversized messages refused.
 */
import { PassThrough } from "node:stream";
import { expect, test } from "vitest";
import { DevToolsPipe } from "./DevToolsPipe.ts";

function connect() {
  const [fromBrowser, toBrowser] = [new PassThrough(), new PassThrough()];
  // Takes what was written since the last call. Each message ends in a zero character, so the
  // piece after the last one is dropped.
  const written = () =>
    String(toBrowser.read() ?? "")
      .split("\0")
      .slice(0, -1)
      .map((text) => JSON.parse(text));
  return { pipe: new DevToolsPipe(fromBrowser, toBrowser), fromBrowser, written };
}

test("every command has its own id, and an answer is read however the pipe cuts it", async () => {
  const { pipe, fromBrowser, written } = connect();
  pipe.browser.post("First");
  pipe.browser.post("Second");
  const answer = pipe.browser.send("Third");
  expect(written().map(({ id }) => id)).toEqual([1, 2, 3]);
  // Single bytes also cut through the Chinese characters, three bytes each in UTF-8. The error for
  // command 1, which nobody awaits, must not disturb answer 3.
  for (const byte of Buffer.from('{"id":1,"error":{}}\0{"id":3,"result":"店铺"}\0')) fromBrowser.write(Buffer.of(byte));
  expect(await answer).toBe("店铺");
});

test("a message that would silence the browser is refused unsent", async () => {
  const { pipe, written } = connect();
  const sending = pipe.browser.send("Huge", { body: "x".repeat(100 * 2 ** 20) });
  await expect(sending).rejects.toMatchObject({ code: "DEVTOOLS_MESSAGE_TOO_LONG" });
  expect(written()).toEqual([]);
});

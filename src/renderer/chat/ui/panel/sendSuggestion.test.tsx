/*
 * Sends suggestions while the composer holds other text, and checks what goes out and what stays
 * behind.
 */
import { act } from "@testing-library/react";
import { expect, test } from "vitest";
import { press, showComposer, type } from "../composer/composer.fixture.tsx";
import { sendSuggestion } from "./sendSuggestion.ts";

test("a suggestion leaves what was written alone and, when it is held back, waits in front of it", async () => {
  const { sent, handle, payload, change } = showComposer();
  await type("My own words");
  act(() => sendSuggestion(handle(), "Repeat this"));
  expect([sent.map(({ text }) => text), payload().text]).toEqual([["Repeat this"], "My own words"]);

  // A beforeSend that returns false makes submit fail, so the suggestion is joined with the
  // written text, with a blank line between them.
  change({ beforeSend: () => false });
  act(() => sendSuggestion(handle(), "Compare both"));
  expect(payload().text).toBe("Compare both\n\nMy own words");
  change({ beforeSend: undefined });
  await press("Enter");
  expect(sent[1]?.text).toBe("Compare both\n\nMy own words");
});

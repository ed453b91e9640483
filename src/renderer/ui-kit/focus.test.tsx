/*
 * Tests that `followFocus` keeps stray clicks and keys from reaching a control they weren't meant
 * for. Each test builds plain DOM and ends the listeners when it finishes.
 */
import { fireEvent, waitFor } from "@testing-library/react";
import { userEvent } from "@testing-library/user-event";
import { expect, onTestFinished, test } from "vitest";
import { followFocus } from "./focus.ts";

test("the second press of a double click takes nobody from a text, and gives no keys to what stands where its button was", async () => {
  document.body.innerHTML = "<button>Add to chat</button><textarea></textarea><button>Allow the next</button>";
  onTestFinished(followFocus());
  const [button, text, next] = [...document.body.children] as HTMLElement[];
  button?.addEventListener("click", () => text?.focus(), { once: true });
  await userEvent.dblClick(button as HTMLElement);
  expect(text).toHaveFocus();

  button?.remove();
  text?.blur();
  // `fireEvent` returns false when the default was prevented, here the press moving the focus to
  // the new button.
  const keepsFocus = !fireEvent.mouseDown(next as HTMLElement, { detail: 2 });
  expect(keepsFocus).toBe(true);
});

test("what is still typed when a form closes doesn't press the button that has opened it", async () => {
  document.body.innerHTML = "<main><button>Run now</button><div><form data-opened><input></form></div></main>";
  onTestFinished(followFocus());
  const [button, around, field] = ["button", "div", "input"].map((it) => document.querySelector<HTMLElement>(it));
  button?.focus();
  // Typing marks the keys as writing, so the focus isn't handed to the button when the form hides.
  await userEvent.type(field as HTMLElement, "and");
  around?.toggleAttribute("hidden");
  field?.blur();
  await userEvent.keyboard(" so on");
  expect(document.body).toHaveFocus();
  // Escape writes nothing, which ends the typing and lets the focus return to the opener, after a
  // timer.
  await userEvent.keyboard("{Escape}");
  await waitFor(() => expect(button).toHaveFocus());
});

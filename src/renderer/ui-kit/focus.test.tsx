import { fireEvent } from "@testing-library/react";
import { userEvent } from "@testing-library/user-event";
import { expect, onTestFinished, test } from "vitest";
import { followFocus } from "./focus.ts";

test("whoever is led to a text by the first click of a double one writes there, also when the button has gone", async () => {
  document.body.innerHTML = "<button>Add to chat</button><textarea></textarea><p>A reply</p>";
  onTestFinished(followFocus());
  const [button, text, reply] = [...document.body.children] as HTMLElement[];
  button?.addEventListener("click", () => text?.focus(), { once: true });
  await userEvent.dblClick(button as HTMLElement);
  expect(text).toHaveFocus();

  button?.remove();
  const keepsFocus = !fireEvent.mouseDown(reply as HTMLElement, { detail: 2 });
  expect(keepsFocus).toBe(true);
});

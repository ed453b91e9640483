import { fireEvent } from "@testing-library/react";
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
  const keepsFocus = !fireEvent.mouseDown(next as HTMLElement, { detail: 2 });
  expect(keepsFocus).toBe(true);
});

import { userEvent } from "@testing-library/user-event";
import { expect, onTestFinished, test } from "vitest";
import { followFocus } from "./focus.ts";

test("whoever is led to a text by the first click of a double one writes there", async () => {
  document.body.innerHTML = "<button>Add to chat</button><textarea></textarea>";
  onTestFinished(followFocus());
  const [button, text] = [...document.body.children] as HTMLElement[];
  button?.addEventListener("click", () => text?.focus(), { once: true });
  await userEvent.dblClick(button as HTMLElement);
  expect(text).toHaveFocus();
});

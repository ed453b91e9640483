/*
 * Checks that typed text and focus survive a new mounting of the pages, but not the closing of a
 * form. Each test renders a small tree under `LastingStateProvider` and renders it again with
 * another company, mounting number or set of children. `Field` shows what is kept and when it
 * ends, while `Composer` competes for the focus.
 */
import { act, fireEvent, render, screen, waitFor } from "@testing-library/react";
import { useEffect, useRef } from "react";
import { expect, test, vi } from "vitest";
import { isFocusFree } from "../../ui-kit/fieldInUse.ts";
import { LastingPlace, LastingStateProvider, useLastingState } from "./lastingState.tsx";

function Field({ onEnd }: { onEnd(last: string): void }) {
  const [text, setText] = useLastingState<string>("field", "", onEnd);
  return <input value={text} onChange={({ target }) => setText(target.value)} />;
}

/**
 * Takes the focus whenever it mounts, unless `isFocusFree` says no. Without that question it could
 * win over the field that the last test wants focused.
 */
function Composer() {
  const field = useRef<HTMLTextAreaElement>(null);
  useEffect(() => void (isFocusFree() && field.current?.focus()), []);
  return <textarea ref={field} />;
}

test("what was typed is there when the pages are mounted anew, and ends with its form or its company", () => {
  const onEnd = vi.fn();
  // `mounting` is also the key of the `div`, so a new number replaces the whole tree, while
  // `isOpen` alone removes just the form.
  const pages = (company: string, mounting: number, isOpen = true) => (
    <LastingStateProvider scopeKey={company} mounting={mounting}>
      <div key={mounting}>{isOpen && <Field onEnd={onEnd} />}</div>
    </LastingStateProvider>
  );
  const { rerender } = render(pages("c1", 1));
  const show = (...args: Parameters<typeof pages>) => act(() => rerender(pages(...args)));
  const field = () => screen.getByRole("textbox");
  fireEvent.change(field(), { target: { value: "lamps" } });

  show("c1", 2);
  expect(field()).toHaveValue("lamps");
  // A page whose code or data come late mounts its form after the others.
  show("c1", 3, false);
  // The form left while the number went from 2 to 3, so its cleanup took this for a new mounting
  // and kept the text.
  show("c1", 3);
  expect(field()).toHaveValue("lamps");
  expect(onEnd).not.toHaveBeenCalled();

  // Now the number stays 3 while the form goes, which counts as closing it.
  show("c1", 3, false);
  expect(onEnd).toHaveBeenCalledExactlyOnceWith("lamps");
  show("c1", 3);
  expect(field()).toHaveValue("");

  fireEvent.change(field(), { target: { value: "hoses" } });
  // The form stays mounted here and holds on to the values of c1. It goes with the next call, when
  // the number for c1 is still 3, and so it ends with "hoses"; its successor reads the empty
  // values of c2.
  show("c2", 3);
  show("c2", 4);
  expect(field()).toHaveValue("");
  expect(onEnd).toHaveBeenLastCalledWith("hoses");
});

test("what was typed in a place that gives way to another is there when it comes back, until its form is closed", () => {
  const onEnd = vi.fn();
  const pages = (isHere: boolean, isOpen = true) => (
    <LastingStateProvider scopeKey="c1" mounting={1}>
      {isHere && <LastingPlace>{isOpen && <Field onEnd={onEnd} />}</LastingPlace>}
    </LastingStateProvider>
  );
  const { rerender } = render(pages(true));
  fireEvent.change(screen.getByRole("textbox"), { target: { value: "lamps" } });
  // `LastingPlace` raises its own count as it goes, before the cleanup of the form's effect
  // compares it, so nothing ends.
  rerender(pages(false));
  rerender(pages(true));
  expect([screen.getByRole("textbox"), onEnd.mock.calls]).toEqual([
    expect.toSatisfy(({ value }) => value === "lamps"),
    [],
  ]);
  // This time the place stays and its count with it, so removing the form ends the text.
  rerender(pages(true, false));
  rerender(pages(true));
  expect([screen.getByRole("textbox"), onEnd.mock.calls]).toEqual([
    expect.toSatisfy(({ value }) => value === ""),
    [["lamps"]],
  ]);
});

test("whoever types in a field when the pages are mounted anew goes on in it, also when it comes late", async () => {
  const pages = (mounting: number, isThere = true) => (
    <LastingStateProvider scopeKey="c1" mounting={mounting}>
      <div key={mounting}>
        <Composer />
        <input aria-label="Search" />
        {isThere && <input aria-label="Name" defaultValue="lamps" />}
      </div>
    </LastingStateProvider>
  );
  const { rerender } = render(pages(1));
  const field = () => screen.getByRole<HTMLInputElement>("textbox", { name: "Name" });
  field().focus();
  field().setSelectionRange(2, 3);
  // jsdom has none.
  document.execCommand = vi.fn();

  rerender(pages(2));
  expect([field() === document.activeElement, field().selectionStart, field().selectionEnd]).toEqual([true, 2, 3]);
  rerender(pages(3, false));
  // These keys arrive while the field is away. "Shift" is no text, so "aB" is what must be
  // inserted once the field is back.
  for (const key of ["a", "Shift", "B"]) fireEvent.keyDown(document.body, { key });
  rerender(pages(3));
  await waitFor(() => expect(field()).toHaveFocus());
  expect(document.execCommand).toHaveBeenCalledExactlyOnceWith("insertText", false, "aB");
});

/*
 * Renders the controls and drives them as a user would, by role, visible text and keys, then
 * checks what the handlers were given and what the DOM shows. fireEvent takes over where
 * user-event would not produce the case, such as a key within a composition or a text beyond
 * maxLength. Mocks are made inside the tests that need them, so no calls carry over.
 */
import { fireEvent, render, screen } from "@testing-library/react";
import userEvent from "@testing-library/user-event";
import { expect, test, vi } from "vitest";
import { Button } from "./Button.tsx";
import { Checkbox } from "./Checkbox.tsx";
import { FieldError } from "./Field.tsx";
import { Input } from "./Input.tsx";
import { InputOTP, InputOTPSlot } from "./InputOTP.tsx";
import { Radio } from "./Radio.tsx";
import { RadioGroup } from "./RadioGroup.tsx";
import { Switch } from "./Switch.tsx";
import { Textarea } from "./Textarea.tsx";

test("a loading button neither acts nor submits its form", async () => {
  const [onClick, onSubmit] = [vi.fn(), vi.fn()];
  render(
    <form onSubmit={onSubmit}>
      <Button type="submit" loading onClick={onClick}>
        Save
      </Button>
    </form>,
  );
  // The query asks for the busy state too, so it fails if the button doesn't announce that it is
  // loading.
  await userEvent.click(screen.getByRole("button", { name: "Save", busy: true }));
  expect([onClick.mock.calls, onSubmit.mock.calls]).toEqual([[], []]);
});

test("a checkbox toggles once by box, label or Space, and has its id on the visible box", async () => {
  const onChange = vi.fn();
  render(
    <Checkbox id="terms" value={7} onChange={onChange}>
      I agree
    </Checkbox>,
  );
  const box = screen.getByRole("checkbox", { name: "I agree" });
  // The label turns it on, the box turns it off, and Space turns it on again, since the click
  // before has left the focus on the box.
  await userEvent.click(screen.getByText("I agree"));
  await userEvent.click(box);
  await userEvent.keyboard(" ");
  expect(onChange.mock.calls).toEqual([[true], [false], [true]]);
  expect(box.id).toBe("terms");
  // The hidden input has its own id, derived from the box's, and holds the number 7 as text.
  expect(document.getElementById("terms__input")).toMatchObject({ checked: true, value: "7" });
});

test("a radio group reports a number as text, and disables all its radios", async () => {
  const onChange = vi.fn();
  const { rerender } = render(
    <RadioGroup
      options={[
        { value: 1, label: "One" },
        { value: 2, label: "Two" },
      ]}
      onChange={onChange}
    />,
  );
  // The press lands on the words, and the label around them passes it on to the button.
  await userEvent.click(screen.getByText("Two"));
  expect(onChange.mock.calls).toEqual([["2"]]);
  expect(screen.getByRole("radio", { name: "Two" })).toBeChecked();

  // The radio isn't disabled itself, so it can get that only from the group.
  rerender(
    <RadioGroup disabled>
      <Radio id="one" value="1">
        One
      </Radio>
    </RadioGroup>,
  );
  // The id belongs to the visible button, and the input behind it is a second element, so both are
  // checked.
  expect(document.getElementById("one")).toBeDisabled();
  expect(document.getElementById("one__input")).toBeDisabled();
});

test("a switch's text is no click target, and its own state ends when an owner takes over", async () => {
  const { rerender } = render(<Switch>Keep awake</Switch>);
  await userEvent.click(screen.getByText("Keep awake"));
  // The words do give the switch its name, as this query shows, yet pressing them has changed
  // nothing.
  expect(screen.getByRole("switch", { name: "Keep awake" })).not.toBeChecked();
  await userEvent.click(screen.getByRole("switch"));
  expect(screen.getByRole("switch")).toBeChecked();
  // Passing `checked` changes the primitive's key, so it is mounted anew: the true it held is gone
  // and the owner's false counts.
  rerender(<Switch checked={false}>Keep awake</Switch>);
  expect(screen.getByRole("switch")).not.toBeChecked();
});

// The handler only records, so the owned input keeps its list, shown as "a,b", while the one with
// a default ends up empty.
test.each([
  { props: { defaultValue: "abc" }, after: "" },
  { props: { value: ["a", "b"] }, after: "a,b" },
])("clearing an input is an ordinary change, which an owner may ignore: $props", async ({ props, after }) => {
  const reported: string[] = [];
  render(<Input clearable {...props} onChange={(event) => reported.push(event.target.value)} />);
  await userEvent.click(screen.getByRole("button", { name: "Clear input" }));
  expect(reported).toEqual([""]);
  expect(screen.getByRole("textbox")).toHaveValue(after);
});

test.each([{ value: null }, { value: "a", disabled: true }, { value: "a", readOnly: true }])(
  "an input with %j offers no clearing",
  (props) => {
    render(<Input clearable {...props} />);
    expect(screen.queryByRole("button")).toBeNull();
  },
);

test.each([Input, Textarea])("the Enter that picks a word in an input method reaches no handler", (Control) => {
  const onKeyDown = vi.fn();
  render(
    <form onKeyDown={onKeyDown}>
      <Control onKeyDown={onKeyDown} />
    </form>,
  );
  fireEvent.keyDown(screen.getByRole("textbox"), { key: "Enter", isComposing: true });
  // Some browsers mark a key of an input method only by the key code 229, so both signs are tried.
  fireEvent.keyDown(screen.getByRole("textbox"), { key: "Enter", keyCode: 229 });
  expect(onKeyDown).not.toHaveBeenCalled();
  fireEvent.keyDown(screen.getByRole("textbox"), { key: "Enter" });
  // One mock sits on the control and on the form, so a plain Enter counts twice as it bubbles. No
  // calls before that means that the composing keys didn't reach the form's handler either.
  expect(onKeyDown).toHaveBeenCalledTimes(2);
});

test("a textarea counts what is typed, or what its owner gives", async () => {
  render(
    <>
      <Textarea showCount maxLength={500} />
      <Textarea showCount value="seven 7" readOnly aria-hidden />
    </>,
  );
  // The second textarea is aria-hidden, which keeps it out of this query; otherwise two would
  // match and getByRole would throw.
  await userEvent.type(screen.getByRole("textbox"), "abc");
  expect([...document.querySelectorAll("[data-slot=textarea-count]")].map((count) => count.textContent)).toEqual([
    "3/500",
    "7",
  ]);
});

test("a field shows each of its messages once", () => {
  render(
    <FieldError
      errors={[{ message: "Too short." }, undefined, { message: "Too short." }, { message: "No digits." }]}
    />,
  );
  // The pattern is anchored at both ends, so a repeated message or any text for the undefined
  // entry would fail.
  expect(screen.getByRole("alert")).toHaveTextContent(/^Too short\.No digits\.$/);
});

// Each row has the props, the slots per group and the number of separators. Four characters in
// groups of 3 leave 1 for the last group.
test.each([
  [{ maxLength: 6 }, [6], 0],
  [{ maxLength: 6, groupSize: 6 }, [6], 0],
  [{ maxLength: 6, groupSize: 3 }, [3, 3], 1],
  [{ maxLength: 4, groupSize: 3, separator: null }, [3, 1], 0],
])("a one-time code with %j has groups of %j", (props, groups, separators) => {
  render(<InputOTP {...props} />);
  expect([...document.querySelectorAll("[data-slot=input-otp-group]")].map((group) => group.children.length)).toEqual(
    groups,
  );
  expect(screen.queryAllByRole("separator")).toHaveLength(separators);
});

test("a one-time code marks the next empty slot and refuses a text that is too long", async () => {
  const onChange = vi.fn();
  // The default holds one character, so the slot at index 1 is the active one after the click.
  const { container } = render(<InputOTP maxLength={3} defaultValue={["4"]} onChange={onChange} />);
  const activeSlots = () =>
    [...document.querySelectorAll("[data-slot=input-otp-slot]")].map((slot) => slot.hasAttribute("data-active"));
  await userEvent.click(screen.getByRole("textbox"));
  expect(activeSlots()).toEqual([false, true, false]);
  await userEvent.keyboard("a-");
  // Fired directly, as typing would stop at maxLength. Four characters for three slots must cause
  // no third call.
  fireEvent.change(screen.getByRole("textbox"), { target: { value: "1234" } });
  expect(onChange.mock.calls).toEqual([["4a"], ["4a-"]]);
  // The dash here is the typed character: three slots in a single group have no separator.
  expect([container.textContent, activeSlots()]).toEqual(["4a-", [false, false, false]]);
  expect(() => render(<InputOTPSlot index={0} />)).toThrow("InputOTPSlot must be used within InputOTP");
});

/**
 * Turns a chord such as "Control+Shift+K" into a key-down and a key-up event. The last name is the
 * key, and those before it become bits of one modifier mask. Both events share that mask and the
 * key's codes, and only the first carries text. A name that no table knows throws.
 */
const MODIFIERS: Record<string, number> = { Alt: 1, Control: 2, Ctrl: 2, Meta: 4, Shift: 8 };
const SHIFT = 8;

const KEY_CODES: Record<string, number> = {
  Backspace: 8,
  Tab: 9,
  Enter: 13,
  Escape: 27,
  Space: 32,
  PageUp: 33,
  PageDown: 34,
  End: 35,
  Home: 36,
  ArrowLeft: 37,
  ArrowUp: 38,
  ArrowRight: 39,
  ArrowDown: 40,
  Delete: 46,
};
const TEXTS: Record<string, string> = { Enter: "\r", Space: " " };
const F0 = 111;

/** The two DevTools input events of a key such as "Enter", "a" or "Control+Shift+K". */
export function keyEvents(chord: string): object[] {
  // A plus at the very end is the key itself: "Control++" gives "Control" and "+".
  const names = chord.split(/\+(?!$)/);
  const name = names.pop() ?? "";
  const modifiers = names.reduce((bits, modifier) => bits | (MODIFIERS[modifier] ?? unknown(modifier)), 0);
  const isCharacter = [...name].length === 1;
  // Shift alone still types. Control+Shift+K has mask 10, which leaves 2 without Shift, so it gets
  // no text and becomes a rawKeyDown.
  const text = (modifiers & ~SHIFT) === 0 ? (isCharacter ? name : TEXTS[name]) : undefined;
  const key = { key: name === "Space" ? " " : name, modifiers, ...placeOf(name, isCharacter) };
  return [
    { ...key, type: text ? "keyDown" : "rawKeyDown", text },
    { ...key, type: "keyUp" },
  ];
}

function placeOf(name: string, isCharacter: boolean): { code?: string; windowsVirtualKeyCode?: number } {
  // Goes before the table lookup, which has no function keys and would throw: F5 gives 111 + 5 =
  // 116.
  if (/^F\d+$/.test(name)) return { code: name, windowsVirtualKeyCode: F0 + Number(name.slice(1)) };
  if (!isCharacter) return { code: name, windowsVirtualKeyCode: KEY_CODES[name] ?? unknown(name) };
  if (!/^[a-z\d]$/i.test(name)) return {};
  const upper = name.toUpperCase();
  return { code: /\d/.test(name) ? `Digit${name}` : `Key${upper}`, windowsVirtualKeyCode: upper.charCodeAt(0) };
}

function unknown(name: string): never {
  throw new Error(`There is no key "${name}".`);
}

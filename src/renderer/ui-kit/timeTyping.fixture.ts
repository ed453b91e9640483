const KEYSTROKES = 100;

/** For benchmarks: milliseconds a letter. A letter lasts until whatever it set off has run, and the page is laid out. */
export async function timeTyping(field: HTMLElement, other: HTMLElement): Promise<number> {
  const { port1, port2 } = new MessageChannel();
  const nextTask = () =>
    new Promise((resolve) => {
      port1.onmessage = resolve;
      port2.postMessage(null);
    });
  other.hidden = true;
  field.hidden = false;
  field.focus();
  getSelection()?.collapse(field.lastElementChild, 1);
  await new Promise((resolve) => setTimeout(resolve, 400));
  const lengthBefore = field.textContent.length;
  const start = performance.now();
  for (let count = 0; count < KEYSTROKES; count++) {
    document.execCommand("insertText", false, count % 6 === 5 ? " " : "e");
    await nextTask();
    field.getBoundingClientRect();
  }
  const elapsed = performance.now() - start;
  if (field.textContent.length !== lengthBefore + KEYSTROKES) throw new Error("The letters didn't reach the field");
  return elapsed / KEYSTROKES;
}

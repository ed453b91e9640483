/** A call and its result may name it in longer or shorter forms: "T:tool:SEGMENT:CALL", "CALL:part:2", "CALL". */
export function isSameToolCallId(one: string, other: string): boolean {
  if (one === other || one.endsWith(`:${other}`) || other.endsWith(`:${one}`)) return true;
  return shortFormOf(one) === shortFormOf(other);
}

function shortFormOf(toolCallId: string): string {
  const id = toolCallId.replace(/:part:\d+$/, "");
  return (id.includes(":tool:") && id.slice(id.lastIndexOf(":") + 1)) || id;
}

/** What travels between the main process and a page or helper. `text` is an encoded value. */
export interface Frame {
  kind: "message" | "request" | "result" | "failure" | "port-message" | "port-close";
  /** The request or port that the frame belongs to; for a message, the port that it brings, or `NO_PORT`. */
  id: number;
  text: string;
}

export const NO_PORT = 0;

export function writeFrame(kind: Frame["kind"], id: number, text = ""): string {
  return `${kind} ${id} ${text}`;
}

/** Reads only the head, so that a port's message can be passed on without being decoded. */
export function readFrame(line: string): Frame {
  const afterKind = line.indexOf(" ");
  const afterId = line.indexOf(" ", afterKind + 1);
  return {
    kind: line.slice(0, afterKind) as Frame["kind"],
    id: Number(line.slice(afterKind + 1, afterId)),
    text: line.slice(afterId + 1),
  };
}

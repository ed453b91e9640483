import { Mark } from "@tiptap/core";
import type { Node } from "@tiptap/pm/model";

/**
 * On the letters that another page, or the agent, has put into a composer, and on what was pasted there. Nobody typed them,
 * so the agent may not take them for the user's word. What is typed beside them doesn't get the mark.
 */
export const HandedIn = Mark.create({
  name: "handedIn",
  inclusive: false,
  parseHTML: () => [{ tag: "span[data-handed-in]" }],
  renderHTML: () => ["span", { "data-handed-in": "" }, 0],
});

export const isHandedIn = ({ marks }: Node) => marks.some(({ type }) => type.name === HandedIn.name);

import { createCodePlugin } from "@streamdown/code";
import { memo } from "react";
import { chatMarkdownComponents } from "./chatMarkdownComponents.tsx";
import { lineBreaks } from "./lineBreaks.ts";
import { chineseSyntax, extendedSyntax } from "./markdownSyntax.ts";
import { SafeMarkdown } from "./SafeMarkdown.tsx";

export interface ChatMarkdownProps {
  children: string;
  /** The text is still streaming. */
  isAnimating?: boolean;
  /** For what the agent says. A document may be wrapped anywhere. */
  keepsLines?: boolean;
  /** "execution" for what the agent said on the way, "muted" for its reasoning. */
  tone?: keyof typeof TONES;
}

// The usual theme's orange is too pale to read at this size.
const PLUGINS = {
  cjk: chineseSyntax,
  code: createCodePlugin({ themes: ["github-light-default", "github-light-default"] }),
};
const SYNTAX_OF_LINES = [...extendedSyntax, lineBreaks];
const TONES = {
  default: "text-foreground",
  execution: "text-gray-600",
  muted: "text-gray-500 **:text-gray-500!",
};

/** What the agent writes, in the chat's look. */
export const ChatMarkdown = memo(function ChatMarkdown({
  children,
  isAnimating = false,
  keepsLines = false,
  tone = "default",
}: ChatMarkdownProps) {
  return (
    <SafeMarkdown
      plugins={PLUGINS}
      remarkPlugins={keepsLines ? SYNTAX_OF_LINES : extendedSyntax}
      components={chatMarkdownComponents}
      isAnimating={isAnimating}
      lineNumbers={false}
      className={`wrap-break-word min-w-0 select-text space-y-2 text-sm/5.5 ${TONES[tone]}`}
    >
      {children}
    </SafeMarkdown>
  );
});

/*
 * Draws a pre element as a framed code block with copy and download buttons, its text in a virtual
 * view. The text is the sole text child of the pre, or of the one element inside it. With any
 * other content the nodes are drawn as they are in a plain pre, without buttons. The buttons get
 * the whole text, so they don't depend on which lines are in view.
 */
import { CodeBlockContainer, CodeBlockCopyButton, CodeBlockDownloadButton, CodeBlockHeader } from "streamdown";
import { toast } from "../../../ui-kit/feedback/toast.ts";
import { useFilePreviewTexts } from "../useFilePreviewTexts.ts";
import { VirtualText } from "../virtual/VirtualText.tsx";
import { MarkdownContent } from "./MarkdownContent.tsx";
import { type MarkdownElement, type MarkdownNode, sourceOf } from "./markdownTree.ts";
import { usePositionKey } from "./usePositionKey.ts";

/**
 * In pixels. The height of the box is counted with it and VirtualText gets it too, so the two must
 * agree: 3 lines make 72px, until 60vh is the smaller.
 */
const LINE_HEIGHT = 24;

export function MarkdownCodeBlock({ node }: { node: MarkdownElement }) {
  const t = useFilePreviewTexts();
  const positionKey = usePositionKey("code", node);
  const [child] = node.children;
  // Markdown's code comes as a pre around one code element, while HTML may put its text straight
  // in the pre.
  const inner = node.children.length === 1 && child?.type === "element" ? child : node;
  const code = soleTextOf(inner.children);
  if (code === undefined) {
    return (
      <pre className="whitespace-pre-wrap font-mono text-[14px]">
        <MarkdownContent nodes={node.children} />
      </pre>
    );
  }
  // The tree keeps classes in an array, which String joins: a single language-ts ends as ts, and
  // no class as an empty string.
  const language = String(inner.properties.className ?? "").replace(/^language-/, "");
  const named = (name: string) => ({ title: name, "aria-label": name });
  return (
    <CodeBlockContainer
      language={language}
      className="my-0 gap-0 rounded-md bg-background p-0 [content-visibility:visible]!"
    >
      <div className="flex select-none items-center gap-1 border-border border-b px-2">
        <CodeBlockHeader language={language} />
        <CodeBlockCopyButton code={code} className="ml-auto" {...named(t("copyCode"))} />
        <CodeBlockDownloadButton
          code={code}
          language={language}
          onDownload={() => toast.info(t("goesToDownloads"))}
          {...named(t("downloadCode"))}
        />
      </div>
      <div
        data-source={sourceOf(node)}
        className="mt-3"
        style={{ height: `min(60vh, ${code.split("\n").length * LINE_HEIGHT}px)` }}
      >
        <VirtualText
          content={code}
          lineHeight={LINE_HEIGHT}
          className="font-mono text-[13px]"
          positionKey={positionKey}
          lineNumbers
        />
      </div>
    </CodeBlockContainer>
  );
}

function soleTextOf([first, ...others]: MarkdownNode[]): string | undefined {
  // A block without children is still code, of no length. Undefined would send it to the plain
  // pre.
  if (!first) return "";
  return first.type === "text" && others.length === 0 ? first.value : undefined;
}

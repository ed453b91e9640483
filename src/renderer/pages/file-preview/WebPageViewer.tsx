import { loadable } from "@korvane/shell/page";
import { ArrowSquareOutIcon } from "@phosphor-icons/react/ArrowSquareOut";
import { useState } from "react";
import { useTranslation } from "../../i18n/useTranslation.ts";
import { Button } from "../../ui-kit/controls/Button.tsx";
import { FileFrame } from "./FileFrame.tsx";
import { readPreviewText } from "./text/readPreviewText.ts";
import { useAnswer } from "./useAnswer.ts";
import { useFilePreviewActions } from "./useFilePreviewActions.ts";
import { useFilePreviewTexts } from "./useFilePreviewTexts.ts";
import type { ViewerProps } from "./ViewerProps.ts";

/** Never `allow-same-origin`: the file's scripts could then read every file of the user. */
const SANDBOX = "allow-scripts allow-forms allow-popups";
const REMOTE =
  /(?:src|srcset|data|poster|action)\s*=\s*["']?\s*(?:https?:)?\/\/|<link[^>]+href\s*=\s*["']?\s*(?:https?:)?\/\/|(?:url\(|import|fetch\()\s*["'`]?(?:https?:)?\/\//i;

/**
 * A page that the agent wrote, or that came by mail, could send what is in it to a stranger just by being looked at. So
 * it reaches nothing outside this computer until the user says so.
 */
export function WebPageViewer({ stat }: ViewerProps) {
  const { t } = useTranslation("common");
  const text = useFilePreviewTexts();
  const { openExternally } = useFilePreviewActions(stat.resolvedPath);
  const [isOnline, setOnline] = useState(false);
  const content = useAnswer(readPreviewText, stat.resolvedPath);
  const wantsMore = !isOnline && content.state === "answered" && REMOTE.test(content.value.content);
  return (
    <FileFrame
      stat={stat}
      aside={
        <>
          <span className="min-w-0 shrink truncate text-muted-foreground text-xs">{text("webPageLimits")}</span>
          <Button size="sm" variant="ghost" title={t("openExternally")} onClick={openExternally}>
            <ArrowSquareOutIcon aria-hidden size={16} />
            {t("openExternally")}
          </Button>
        </>
      }
    >
      <div className="flex h-full flex-col">
        {wantsMore && (
          <div role="status" className="flex items-center gap-3 bg-muted px-5.5 py-2 text-sm">
            <span className="min-w-0 flex-1">{text("webPageIsOffline")}</span>
            <Button size="sm" variant="outline" onClick={() => setOnline(true)}>
              {text("webPageLoadRemote")}
            </Button>
          </div>
        )}
        <iframe
          key={String(isOnline)}
          title={stat.fileName}
          srcDoc={frameOf(loadable(stat.previewUrl), stat.fileName, isOnline)}
          className="block min-h-0 w-full flex-1"
        />
      </div>
    </FileFrame>
  );
}

/** The page's own frame lies in one more, whose policy decides where it may lead itself. */
function frameOf(address: string, name: string, isOnline: boolean): string {
  const { origin } = new URL(address);
  const offline = `default-src ${origin} data: blob: 'unsafe-inline' 'unsafe-eval'; form-action ${origin}`;
  const outer = document.implementation.createHTMLDocument();
  const policy = outer.head.appendChild(outer.createElement("meta"));
  policy.httpEquiv = "Content-Security-Policy";
  policy.content = isOnline ? "" : `frame-src ${origin}`;
  const style = outer.head.appendChild(outer.createElement("style"));
  style.textContent = "html, body, iframe { display: block; margin: 0; border: 0; width: 100%; height: 100% }";
  const frame = outer.body.appendChild(outer.createElement("iframe"));
  frame.title = name;
  frame.setAttribute("sandbox", SANDBOX);
  if (!isOnline) frame.setAttribute("csp", offline);
  frame.src = address;
  return `<!doctype html>${outer.documentElement.outerHTML}`;
}

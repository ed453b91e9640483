import { loadable, onPreviewWish } from "@korvane/shell/page";
import { ArrowSquareOutIcon } from "@phosphor-icons/react/ArrowSquareOut";
import { use, useEffect, useState } from "react";
import { parseUrl } from "#shared/parseUrl.ts";
import { useTranslation } from "../../i18n/useTranslation.ts";
import { ExternalLinkDialog } from "../../markdown/ExternalLinkDialog.tsx";
import { LinkedFileOpener } from "../../markdown/linkedFileContexts.ts";
import { fileUrlToLocalPath } from "../../markdown/openLinkUrl.ts";
import { Button } from "../../ui-kit/controls/Button.tsx";
import { FileFrame } from "./FileFrame.tsx";
import { type PreviewPositionCache, usePreviewPositionCache } from "./PreviewPositionCache.ts";
import { useFilePreviewActions } from "./useFilePreviewActions.ts";
import { useFilePreviewTexts } from "./useFilePreviewTexts.ts";
import { type ViewerProps, versionOf } from "./ViewerProps.ts";

/** By tab: the version of its page that the reader has let load what it wants. */
const onlineVersions = new WeakMap<PreviewPositionCache, string>();

/**
 * A page that the agent wrote, or that came by mail, could send what is in it to a stranger just by being looked at. So
 * it reaches nothing outside this computer until the user says so.
 */
export function WebPageViewer({ stat }: ViewerProps) {
  const { t } = useTranslation("common");
  const text = useFilePreviewTexts();
  const { openExternally } = useFilePreviewActions(stat.resolvedPath);
  const tab = usePreviewPositionCache();
  const version = versionOf(stat);
  const [isOnline, setOnline] = useState(tab !== undefined && onlineVersions.get(tab) === version);
  const [wantsContent, setWantsContent] = useState(false);
  const [askedUrl, setAskedUrl] = useState<string>();
  const [showing, setShowing] = useState(1);

  const openFile = use(LinkedFileOpener);
  const address = loadable(stat.previewUrl);

  useEffect(() => {
    return onPreviewWish(async (wish) => {
      if (wish.type !== "content" && parseUrl(wish.url)?.origin === new URL(address).origin) {
        const path = fileUrlToLocalPath(`file://${new URL(wish.url).pathname}`);
        const linked = await window.filePreviewAPI.stat(path);
        // The frame itself goes to another page, but shows no other file.
        const isPage = linked.status === "ready" && linked.renderStrategy === "html-viewer";
        if (wish.type === "link" || !isPage) openFile?.(path);
        return;
      }
      if (isOnline) return;
      if (wish.type === "content") return setWantsContent(true);
      setAskedUrl(wish.url);
      if (wish.type === "departure") setShowing((number) => number + 1);
    });
  }, [isOnline, address, openFile]);

  function goOnline() {
    if (tab) onlineVersions.set(tab, version);
    setOnline(true);
  }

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
        {wantsContent && !isOnline && (
          <div role="status" className="flex items-center gap-3 bg-muted px-5.5 py-2 text-sm">
            <span className="min-w-0 flex-1">{text("webPageIsOffline")}</span>
            <Button size="sm" variant="outline" onClick={goOnline}>
              {text("webPageLoadRemote")}
            </Button>
          </div>
        )}
        <iframe
          key={`${isOnline} ${showing}`}
          title={stat.fileName}
          {...accessOf(address, isOnline)}
          className="block min-h-0 w-full flex-1"
        />
      </div>
      {askedUrl && !isOnline && <ExternalLinkDialog url={askedUrl} onClose={() => setAskedUrl(undefined)} />}
    </FileFrame>
  );
}

/**
 * Never `allow-same-origin`: the file's scripts could then read every file of the user. With `csp`, the shell also takes
 * away what no content policy governs, such as calls and early connections.
 */
function accessOf(src: string, isOnline: boolean) {
  if (isOnline) return { sandbox: "allow-scripts allow-forms allow-popups", src };
  const { origin } = new URL(src);
  const csp = `default-src ${origin} data: blob: 'unsafe-inline' 'unsafe-eval'; form-action ${origin}`;
  return { sandbox: "allow-scripts allow-forms", csp, src };
}

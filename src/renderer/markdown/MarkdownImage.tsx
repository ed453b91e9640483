import { ImageIcon } from "@phosphor-icons/react/Image";
import { ImageBrokenIcon } from "@phosphor-icons/react/ImageBroken";
import { type ComponentProps, type MouseEvent, useState } from "react";
import en from "#resources/i18n/more/en/markdown.json";
import zhCN from "#resources/i18n/more/zh-CN/markdown.json";
import { parseUrl } from "#shared/parseUrl.ts";
import { useOwnAddress } from "../files/useOwnAddress.ts";
import { useTexts, useTranslation } from "../i18n/useTranslation.ts";
import { isOwnService } from "./isOwnService.ts";

const markdownTexts = { en, "zh-CN": zhCN };

const STAND_IN =
  "inline-flex max-w-full items-center gap-2 rounded-md border border-border px-2.5 py-1.5 text-left align-middle font-normal text-muted-foreground text-sm [&_svg]:shrink-0";

interface MarkdownImageProps extends ComponentProps<"img"> {
  /** Where the page finds it, if the caller knows `src` to be a file on this machine. */
  localSrc?: string;
}

/**
 * Loading a picture sends its address to its host, and a page that the agent has read can make it write
 * the user's data into one. So a picture from a foreign host waits for a click.
 */
export function MarkdownImage({ src = "", localSrc, alt = "", title, width, height }: MarkdownImageProps) {
  const t = useTexts(markdownTexts);
  const { t: chatText } = useTranslation("chat");
  const [allowedSrc, setAllowedSrc] = useState<string>();
  const [brokenUrl, setBrokenUrl] = useState<string>();
  const url = parseUrl(useOwnAddress(localSrc) ?? src);

  if (!url || url.href === brokenUrl || !(localSrc || ["http:", "https:", "data:"].includes(url.protocol))) {
    return (
      <span className={STAND_IN}>
        <ImageBrokenIcon aria-hidden size={16} />
        {alt || chatText("artifact.imageUnavailable")}
      </span>
    );
  }

  function allow(event: MouseEvent) {
    // The picture may be inside a link.
    event.preventDefault();
    setAllowedSrc(src);
  }

  if (!localSrc && url.protocol !== "data:" && !isOwnService(url) && src !== allowedSrc) {
    return (
      <button
        type="button"
        title={src}
        className={`${STAND_IN} focus-ring wrap-anywhere hover:bg-gray-50`}
        onClick={allow}
      >
        <ImageIcon aria-hidden size={16} />
        {t("loadPicture", { host: url.host })}
      </button>
    );
  }
  return (
    <img
      {...{ title, width, height }}
      src={url.href}
      alt={alt}
      referrerPolicy="no-referrer"
      className="inline-block max-w-full rounded-md"
      onError={() => setBrokenUrl(url.href)}
    />
  );
}

/*
 * Shows a picture from a local path by way of a URL built for it, and a translated note in its
 * place once loading has failed.
 */
import { useState } from "react";
import { useBuildLocalFileUrl } from "../../../chat/runtime/ChatProvider.tsx";
import { useOwnAddress } from "../../../files/useOwnAddress.ts";
import { useTranslation } from "../../../i18n/useTranslation.ts";
import { cn } from "../../../ui-kit/cn.ts";
import { EmptyNote } from "./texts.tsx";

export function LocalPicture({ path, alt, className }: { path: string; alt: string; className: string }) {
  const { t } = useTranslation("chat");
  const url = useOwnAddress(useBuildLocalFileUrl()(path));
  const [hasFailed, setFailed] = useState(false);
  // This return has to stay below the hooks: React needs the same hooks in the same order on every
  // render.
  if (hasFailed) return <EmptyNote>{t("artifact.imageLoadFailed")}</EmptyNote>;
  return (
    <img
      src={url}
      alt={alt}
      className={cn("rounded-md border border-border", className)}
      onError={() => setFailed(true)}
    />
  );
}

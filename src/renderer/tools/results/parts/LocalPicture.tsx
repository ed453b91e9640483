import { useState } from "react";
import { useBuildLocalFileUrl } from "../../../chat/runtime/ChatProvider.tsx";
import { useTranslation } from "../../../i18n/useTranslation.ts";
import { cn } from "../../../ui-kit/cn.ts";
import { EmptyNote } from "./texts.tsx";

export function LocalPicture({ path, alt, className }: { path: string; alt: string; className: string }) {
  const { t } = useTranslation("chat");
  const buildUrl = useBuildLocalFileUrl();
  const [hasFailed, setFailed] = useState(false);
  if (hasFailed) return <EmptyNote>{t("artifact.imageLoadFailed")}</EmptyNote>;
  return (
    <img
      src={buildUrl(path)}
      alt={alt}
      className={cn("rounded-md border border-border", className)}
      onError={() => setFailed(true)}
    />
  );
}

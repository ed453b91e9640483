/*
 * Lists the artifacts of a call under a caption, each described by its translated state and, when
 * known, its size.
 */
import type { ChatArtifact } from "@korvane/protocol";
import { ArtifactList } from "../../../chat/ui/thread/artifacts/ArtifactList.tsx";
import { formatByteSize } from "../../../files/formatByteSize.ts";
import { useTranslation } from "../../../i18n/useTranslation.ts";
import { Caption } from "../parts/texts.tsx";

/** The files that a call has made. */
export function ToolArtifactsSection({ artifacts }: { artifacts: ChatArtifact[] }) {
  const { t } = useTranslation("chat");
  return (
    <section aria-label="产出文件" className="space-y-2">
      <Caption>产出文件</Caption>
      <ArtifactList
        artifacts={artifacts}
        describe={({ status, sizeBytes }) => {
          // A status other than generating and error reads as ready, so an unfamiliar one still
          // gets a translation key. The size is added whenever it is a number, so 0 is shown too.
          const state = t(`artifact.status.${status === "generating" || status === "error" ? status : "ready"}`);
          return typeof sizeBytes === "number" ? `${state} · ${formatByteSize(sizeBytes)}` : state;
        }}
      />
    </section>
  );
}

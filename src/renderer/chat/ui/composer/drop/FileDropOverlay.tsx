/*
 * Draws a blurred layer with two tilted cards and a translated hint. It keeps no drag state, so
 * whoever renders it decides when it shows.
 */
import { FilePlusIcon } from "@phosphor-icons/react/FilePlus";
import { useTranslation } from "../../../../i18n/useTranslation.ts";

const CARD = "absolute grid h-16 w-13 place-items-center rounded-md border";

/** Covers the nearest positioned element while files are dragged over it. */
export function FileDropOverlay() {
  const { t } = useTranslation("chat");
  // Without pointer-events-none the layer itself would become the target of the drag, and the
  // elements beneath would stop getting its events. The cards are decoration and hidden from
  // screen readers.
  return (
    <div
      role="status"
      className="pointer-events-none absolute inset-0 z-backdrop flex animate-fade flex-col items-center justify-center bg-background/85 px-6 text-center backdrop-blur-sm motion-reduce:animate-none"
    >
      <div aria-hidden className="relative h-20 w-20">
        <div className={`${CARD} top-1 left-0 -rotate-12 bg-gray-100`} />
        <div className={`${CARD} top-2 right-1 rotate-6 border-indigo-300 bg-primary-tint text-primary`}>
          <FilePlusIcon size={28} />
        </div>
      </div>
      <p className="mt-2 font-semibold text-base">{t("editor.dropFiles")}</p>
      <p className="mt-1 text-muted-foreground">{t("editor.dropFilesHint")}</p>
    </div>
  );
}

import { type FormEvent, lazy, Suspense, useDeferredValue, useEffect, useRef, useState } from "react";
import { flushSync } from "react-dom";
import { useChatTransport } from "../../chat/runtime/ChatProvider.tsx";
import { useSkillList } from "../../chat/runtime/queries/sessionQueries.ts";
import type { ComposerAttachment } from "../../chat/ui/composer/attachments/AttachmentList.ts";
import type { ChatComposerHandle } from "../../chat/ui/composer/ChatComposerProps.ts";
import { useComposerDraft } from "../../chat/ui/composer/drafts/useComposerDraft.ts";
import { FileDropOverlay } from "../../chat/ui/composer/drop/FileDropOverlay.tsx";
import { isPasted } from "../../chat/ui/isPasted.ts";
import { useTranslation } from "../../i18n/useTranslation.ts";
import { LastingPlace, useLastingState } from "../../shell/state/lastingState.tsx";
import { type SessionScope, useSessionScope } from "../../shell/state/sessionScope.ts";
import { Toast } from "../../ui-kit/feedback/toast.ts";
import { isFocusFree } from "../../ui-kit/fieldInUse.ts";
import { useFileDropZone } from "../../ui-kit/useFileDropZone.ts";
import { HomeComposer } from "./HomeComposer.tsx";
import { parseSkillMentions } from "./parseSkillMentions.ts";
import type { Scenario } from "./templates/catalogRecords.ts";

const TemplateGallery = lazy(async () => ({
  default: (await import("./gallery/TemplateGallery.tsx")).TemplateGallery,
}));

/**
 * Shown while no tab is in front. A link or a notification may bring one there at any time, and a form that was open is
 * there again afterwards. Nothing written for one account or company is there for the next.
 */
export function HomePage() {
  const scope = useSessionScope();
  const scopeKey = scope && JSON.stringify([scope.accountId, scope.companyId]);
  return (
    <LastingPlace>
      <Home key={scopeKey} scope={scope} scopeKey={scopeKey} />
    </LastingPlace>
  );
}

function Home({ scope, scopeKey }: { scope: SessionScope | null; scopeKey: string | null }) {
  const { t } = useTranslation("common");
  const composerRef = useRef<ChatComposerHandle>(null);
  const scroller = useRef<HTMLDivElement>(null);
  const { isFrozen, isUnsaved, draft, onDraftChange } = useComposerDraft("home", scope);
  const editable = scope !== null && !isFrozen;
  /** With a new id, the same words are shown once more. */
  const [notice, setNotice] = useState<{ id: number; message: string } | null>(null);
  const [chosen, setChosen] = useLastingState<(Scenario & { isPasted?: boolean }) | null>("home-template", null);
  // Asked for while the form is open, so that the prompt needn't wait for it.
  const skills = useSkillList(useChatTransport(), { enabled: chosen !== null });
  // The composer takes keys before the cards are drawn.
  const showsGallery = useDeferredValue(true, false);
  const { isDragging, dropProps } = useFileDropZone({
    enabled: editable && !chosen,
    onFiles: (files) => composerRef.current?.addDroppedFiles(files),
  });

  // Whoever has chosen Home can write at once. When the page only comes to light, the focus stays elsewhere.
  useEffect(() => void (isFocusFree() && composerRef.current?.focus()), []);

  function fillComposer(text: string, files?: ComposerAttachment[]): void {
    // The form would keep the focus from the composer.
    flushSync(() => setChosen(null));
    scroller.current?.scrollTo({ top: 0 });
    // All that isn't ours in it was typed into the form, unless it was pasted there.
    const isOurs = !chosen?.isPasted;
    const content = parseSkillMentions(text, skills.data ?? []).map((item) => {
      return item.type === "text" ? { ...item, isOurs } : item;
    });
    composerRef.current?.applyContent(content, { files });
    // The form has just handed the focus back to its card.
    queueMicrotask(() => composerRef.current?.focus());
  }

  function noteWritten({ nativeEvent }: FormEvent): void {
    if (chosen && isPasted(nativeEvent)) setChosen({ ...chosen, isPasted: true });
  }

  return (
    <div {...dropProps} data-slot="home" className="relative h-full" onInput={noteWritten}>
      {notice && (
        <Toast
          key={notice.id}
          open
          portal={false}
          title={notice.message}
          className="absolute inset-x-6 top-3 z-10 mx-auto"
          onClose={() => setNotice(null)}
        />
      )}
      <div ref={scroller} className="h-full overflow-y-auto px-6 pt-16 pb-10 [scrollbar-gutter:stable]">
        <section className="mx-auto max-w-3xl">
          <h1 className="mb-6 text-center font-medium text-3xl tracking-[-0.01em]">{t("homeGreeting")}</h1>
          <HomeComposer
            {...{ composerRef, scope, scopeKey, editable, draft, isUnsaved, onDraftChange }}
            onNotice={(message) => setNotice({ id: Date.now(), message })}
          />
        </section>
        <Suspense>
          {showsGallery && <TemplateGallery chosen={chosen} onChoose={setChosen} onFillPrompt={fillComposer} />}
        </Suspense>
      </div>
      {isDragging && <FileDropOverlay />}
    </div>
  );
}

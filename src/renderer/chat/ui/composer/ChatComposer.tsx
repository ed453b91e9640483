/*
 * Draws the message box and joins it to the editor that `useComposer` returns. Blankness and
 * attachments are read from that editor's stores to tell whether there is something to send, while
 * the host's props tell whether writing, sending and stopping are allowed. The one piece of state
 * held here is whether a covered box stays in view. Send goes through `editor.submit`, Stop goes
 * straight to the host. The home and form variants share this markup and differ in size, placement
 * and the buttons offered.
 */
import { ArrowUpIcon } from "@phosphor-icons/react/ArrowUp";
import { LockSimpleIcon } from "@phosphor-icons/react/LockSimple";
import { StopIcon } from "@phosphor-icons/react/Stop";
import { type MouseEvent, useRef, useState } from "react";
import { useStore } from "zustand";
import { useTranslation } from "../../../i18n/useTranslation.ts";
import { cn } from "../../../ui-kit/cn.ts";
import { IconButton } from "../../../ui-kit/controls/IconButton.tsx";
import { STATUS_COLORS } from "../../../ui-kit/feedback/status.ts";
import { isRepeatedClick } from "../../../ui-kit/repeatedClicks.ts";
import { AttachmentScroller } from "./attachments/AttachmentScroller.tsx";
import { ComposerAttachmentChip } from "./attachments/ComposerAttachmentChip.tsx";
import type { ChatComposerProps } from "./ChatComposerProps.ts";
import { EditorSurface } from "./editor/EditorSurface.tsx";
import { ComposerActionsMenu } from "./menus/ComposerActionsMenu.tsx";
import { PlanModeChip } from "./menus/PlanModeChip.tsx";
import { ProjectPickerMenu } from "./menus/ProjectPickerMenu.tsx";
import { RunLocationMenu } from "./menus/RunLocationMenu.tsx";
import { isPlanModeUnsupportedModel } from "./models/isPlanModeUnsupportedModel.ts";
import { EditorLists } from "./pickers/EditorLists.tsx";
import { useComposer } from "./useComposer.ts";

/**
 * The outline is a shadow and not a border, so the thicker frame on focus takes no room and
 * nothing inside shifts.
 */
const BOX =
  "surface-sheet relative flex flex-col rounded-lg shadow-[0_0_0_1px_var(--color-input),0_1px_2px_rgb(23_27_24/0.05)] focus-within:shadow-[0_0_0_1px_var(--color-gray-400),0_0_0_4px_var(--color-ring-frame)]";

/** The box in which a message is written, with its toolbar and, below it, the project folder. */
export function ChatComposer(props: ChatComposerProps) {
  // Here `lockedReason` only tints the box, shows the reason and hides the placeholder. The inert
  // groups, the overlay and the Send button go by `editable`, so a locked box needs both.
  // `canSend` has no default: left out, it keeps Send disabled.
  const {
    variant = "chat",
    editable = true,
    canSend,
    canStop,
    authorizationControl,
    rightActions,
    lockedReason,
    isCovered = false,
  } = props;
  const { t } = useTranslation("chat");
  const { editor, selectedProject, pickProject, requestedMode, changeMode, pickFile } = useComposer(props);
  const attachments = useStore(editor.attachments.state);
  // Files alone are enough to send: no words and one attachment gives true, no words and none
  // gives false.
  const hasContent = !useStore(editor.isBlank) || attachments.length > 0;
  // Whoever deletes all words beneath a card is about to write others.
  const [isKept, setKept] = useState(false);
  // Set during render, so React renders again before anything is shown and no frame has the old
  // value. With "Hi" in the box, being covered turns it true; deleting "Hi" leaves it true;
  // uncovering turns it false. A box that was empty when covered stays hidden until content
  // arrives. After one flip both sides are equal, which ends the repetition.
  if (isKept !== (isCovered && (isKept || hasContent))) setKept(!isKept);
  // Anchors the actions menu to the whole box instead of its small button, and goes to
  // `rightActions` when that is a function.
  const composerRef = useRef<HTMLDivElement>(null);
  const toolbarRef = useRef<HTMLDivElement>(null);
  const isHome = variant === "home";
  const isForm = variant === "form";
  // Shared by the actions menu and the editor's lists, so that both open the same way.
  const side = isHome ? "bottom" : "top";

  /** Whoever presses anything around the text goes on writing. Its popups lie elsewhere on the page. */
  function keepWriting(press: MouseEvent<HTMLElement>) {
    const target = press.target as Element;
    // React events bubble along the component tree, so a press in a popup rendered elsewhere in
    // the page still arrives here; `contains` looks at the real DOM and drops it. Presses in the
    // text itself are left to the browser, which has to place the caret and start selections.
    if (!editable || !press.currentTarget.contains(target) || target.closest("[role=textbox]")) return;
    // Stops the browser from moving focus to the pressed button or away from the text. The click
    // still follows, so buttons work as usual.
    press.preventDefault();
    editor.focus();
  }

  // The box is hidden, not unmounted, so its state outlasts a covering card. When not editable,
  // the overlay catches the mouse and `inert` keeps the keyboard out; `contents` takes those
  // wrappers out of the flex layout. Stop sits outside the inert group and above the overlay
  // through `z-10`, so it must keep both. The distinct keys make React mount a new button when
  // Stop and Send swap, which plays the animation again.
  return (
    <div
      role="none"
      data-slot={isForm ? undefined : "message"}
      onMouseDown={keepWriting}
      hidden={isCovered && !isKept}
      className={cn("@container/composer w-full", isCovered && "pt-1")}
    >
      <div
        ref={composerRef}
        className={cn(
          BOX,
          lockedReason && "bg-gray-50",
          isHome && ["max-h-87.5", attachments.length > 0 ? "min-h-40" : "min-h-31"],
        )}
      >
        {lockedReason && (
          <p className="flex items-center gap-1.5 px-3 pt-2.5 text-gray-600 text-xs">
            <LockSimpleIcon aria-hidden size={14} className="shrink-0" />
            {lockedReason}
          </p>
        )}
        {attachments.length > 0 && (
          <div inert={!editable} className="contents">
            <AttachmentScroller>
              {attachments.map((attachment) => (
                <ComposerAttachmentChip
                  key={attachment.path}
                  attachment={attachment}
                  onRemove={editor.attachments.remove}
                  onOpen={props.onOpenFile}
                />
              ))}
            </AttachmentScroller>
          </div>
        )}
        <EditorSurface
          editor={editor}
          placeholder={props.placeholder ?? t("editor.placeholder")}
          hidesPlaceholder={Boolean(lockedReason)}
          className={cn(
            isHome ? "flex-1" : isForm ? "max-h-60 min-h-33" : isCovered ? "max-h-17" : "max-h-40",
            isHome && attachments.length === 0 ? "mt-4" : "mt-2.5",
          )}
        />
        <EditorLists editor={editor} side={side} />
        {props.isUnsaved && (
          <p role="alert" className={cn("px-3 pt-2 text-xs", STATUS_COLORS.warning.text)}>
            {t("common:composerDraftSaveFailed")}
          </p>
        )}
        <div ref={toolbarRef} className="flex shrink-0 items-center gap-1 p-2">
          <div inert={!editable} className="contents">
            <ComposerActionsMenu
              anchorRef={composerRef}
              side={side}
              skills={editor.skills}
              onPickFile={pickFile}
              onSelectSkill={editor.appendSkill}
              onSelectPlan={() => changeMode("plan")}
              hidePlanMode={isForm}
              planModeDisabled={isPlanModeUnsupportedModel({
                modelRef: props.modelRef,
                displayName: props.modelDisplayName,
              })}
            />
            {props.leftActions}
            {!isHome && authorizationControl}
            {requestedMode === "plan" && <PlanModeChip onClear={() => changeMode(undefined)} />}
            <span className="flex-1" />
            {isHome && authorizationControl}
            {typeof rightActions === "function"
              ? rightActions({ requestedMode, composerRef, toolbarRef })
              : rightActions}
          </div>
          {canStop && !isHome ? (
            // A run can be stopped also where nobody may write.
            <IconButton
              key="stop"
              variant="secondary"
              label={t("editor.stop")}
              className="relative z-10 animate-settle"
              onClick={(event) => !isRepeatedClick(event) && props.onStop?.()}
            >
              <StopIcon aria-hidden size={16} weight="fill" />
            </IconButton>
          ) : isForm ? null : (
            <IconButton
              key="send"
              variant="default"
              label={t("editor.send")}
              className="animate-settle"
              disabled={!editable || !canSend || !hasContent}
              onClick={(event) => !isRepeatedClick(event) && editor.submit()}
            >
              <ArrowUpIcon aria-hidden size={16} weight="bold" />
            </IconButton>
          )}
        </div>
        {!editable && <div className="absolute inset-0 cursor-not-allowed" />}
      </div>
      <div className="flex h-8 items-center justify-between gap-2 px-1 pt-1 text-gray-600 text-xs">
        <ProjectPickerMenu selectedProject={selectedProject} onPickNew={pickProject} />
        {!isForm && <RunLocationMenu />}
      </div>
    </div>
  );
}

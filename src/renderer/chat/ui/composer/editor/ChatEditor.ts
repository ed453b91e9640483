import type { BiDashboardReference } from "@korvane/protocol";
import { Editor } from "@tiptap/core";
import { closeHistory } from "@tiptap/pm/history";
import type { Node, Schema } from "@tiptap/pm/model";
import { NodeSelection, Selection, type Transaction } from "@tiptap/pm/state";
import { createStore } from "zustand";
import type { ChatContentItem } from "../../../../shell/slots/ChatSlots.ts";
import { isComposingKey } from "../../../../ui-kit/isComposingKey.ts";
import { PastedText } from "../../../../ui-kit/PastedText.ts";
import type { ChatSendPayload } from "../../../runtime/requests/ChatSendPayload.ts";
import { AttachmentList, type AttachmentOptions, type ComposerAttachment } from "../attachments/AttachmentList.ts";
import { FileChoice } from "../pickers/FileChoice.ts";
import type { FileReferenceItem } from "../pickers/fileReferences.ts";
import { SkillChoice, type SkillSource } from "../pickers/SkillChoice.ts";
import type { ComposerSkill } from "../pickers/skillSources.ts";
import { createChipPlaces } from "./ChipViews.tsx";
import { boardChip, type Chip, chipNodes, chipOf, skillChip } from "./chips.ts";
import { fileHandlers, notingPastes, parsePastedText } from "./pasteAndDrop.ts";
import { handleLinkClick, PastedLink } from "./pastedLinks.ts";
import { plainParagraphs } from "./plainParagraphs.ts";
import { readMessage } from "./readMessage.ts";
import { paragraphsOf, type Sentence, sentenceOfItems, sentenceOfPayload } from "./sentences.ts";
import { followTrigger, lastTriggerPosition, type TriggeredList } from "./triggers.ts";

export interface SendOptions {
  requestId?: string;
}

export interface ChatEditorOptions extends AttachmentOptions, SkillSource {
  canSend: boolean;
  /** Enter starts a new line, and sends nothing. */
  breaksLines?: boolean;
  /** What every message carries beside what was written. */
  getEnvelope(): Omit<ChatSendPayload, "text">;
  /** False keeps the message in the editor. */
  beforeSend?(payload: ChatSendPayload): boolean | undefined;
  /** When it throws, the message stays and the error goes on. */
  onSend(payload: ChatSendPayload, options?: SendOptions): void;
  onAfterSend?(): void;
  onDraftChange?(payload: ChatSendPayload | null): void;
  onSearchProjectFiles?(query: string): Promise<FileReferenceItem[]> | undefined;
}

export interface GivenContent {
  biDashboard?: BiDashboardReference;
  /** Replace the attachments. Without them those stay. */
  files?: readonly ComposerAttachment[];
  /** What was written stays: a board alone goes behind it, anything else in front. */
  keepsText?: boolean;
  leavesFocus?: boolean;
}

/**
 * The text of a message with its chips, lists and attachments. All of it changes within the key's own event, so the next
 * key, and a quit right behind it, find it up to date; and an ordinary letter draws no component.
 */
export class ChatEditor {
  readonly isEmpty = createStore(() => true);
  /** Nothing but spaces and empty lines, which can't be sent. */
  readonly isBlank = createStore(() => true);
  readonly chips = createChipPlaces();
  readonly attachments: AttachmentList;
  readonly skills: SkillChoice;
  readonly files: FileChoice;
  readonly #editor: Editor;
  /** Others may have written some of the text. */
  isPasted = false;

  constructor(
    private readonly options: () => ChatEditorOptions,
    /** Of the element that names the field. */
    readonly labelId: string,
  ) {
    this.attachments = new AttachmentList(options, this.reportDraft);
    this.skills = new SkillChoice(options);
    this.files = new FileChoice((query) => options().onSearchProjectFiles?.(query));
    this.#editor = new Editor({
      element: null,
      extensions: [plainParagraphs(), PastedText, PastedLink, notingPastes(this), ...chipNodes(this.chips.drawChip)],
      editorProps: {
        attributes: { role: "textbox", "aria-multiline": "true", "aria-labelledby": labelId },
        clipboardTextParser: parsePastedText,
        handleKeyDown: (_view, event) => this.#handleKey(event),
        handleDOMEvents: {
          ...fileHandlers(this.attachments),
          // The browser puts the caret to the beginning of a field that is new. By itself the editor corrects that only after
          // the next key may have come.
          focus: (view) => view.focus(),
          // The editor would mark every Escape as handled. Without a list to close it is for somebody else.
          keydown: (_view, nativeEvent) =>
            isComposingKey({ nativeEvent }) || (nativeEvent.key === "Escape" && !this.shownList),
          click: (_view, event) => handleLinkClick(event),
          auxclick: (_view, event) => handleLinkClick(event),
        },
      },
      onUpdate: ({ editor, transaction }) => {
        const isTyped = !transaction.getMeta("uiEvent");
        followTrigger(this.skills, editor.state, isTyped);
        followTrigger(this.files, editor.state, isTyped);
        this.#noteEmptiness();
        this.reportDraft();
      },
    });
  }

  /** With both triggers in the text, the skills go first unless none of them fits. */
  get shownList(): SkillChoice | FileChoice | undefined {
    if (this.skills.isOpen && (this.skills.highlighted || !this.files.isOpen)) return this.skills;
    return this.files.isOpen ? this.files : undefined;
  }

  /** The ref of the element in which the user writes. The content outlives it. */
  readonly mount = (element: HTMLElement | null): (() => void) => {
    if (element) this.#editor.mount(element);
    return () => {
      this.closeLists();
      this.#editor.unmount();
    };
  };

  setEditable(editable: boolean): void {
    this.#editor.setEditable(editable, false);
    if (!editable) this.closeLists();
  }

  focus(): void {
    if (!this.#editor.isDestroyed) this.#editor.view.focus();
  }

  readonly closeLists = (): void => {
    this.skills.close();
    this.files.close();
  };

  readonly getPayload = (): ChatSendPayload => {
    const { data, ...envelope } = this.options().getEnvelope();
    const files = this.attachments.all;
    return {
      ...readMessage(this.#editor.state.doc),
      isPasted: this.isPasted,
      data: files.length > 0 ? { ...data, context: { files } } : data,
      ...envelope,
    };
  };

  /** A picture or a file dialog may answer after the composer is gone, and its company with it. */
  readonly reportDraft = (): void => {
    if (!this.#editor.isDestroyed) this.options().onDraftChange?.(this.getPayload());
  };

  /** False when the message was held back, and stays. */
  readonly submit = (sendOptions?: SendOptions): boolean => {
    const { canSend, beforeSend, onDraftChange, onSend, onAfterSend } = this.options();
    const hasContent = !this.isBlank.getState() || this.attachments.all.length > 0;
    if (!canSend || !hasContent || this.#editor.isDestroyed) return false;
    const payload = this.getPayload();
    if (beforeSend?.(payload) === false) return false;
    // Before the send, which may move the composer on to another draft key.
    onDraftChange?.(null);
    try {
      onSend(payload, sendOptions);
    } catch (error) {
      onDraftChange?.(payload);
      throw error;
    }
    try {
      onAfterSend?.();
    } catch (error) {
      console.error("[chat] post-send editor callback failed", error);
    }
    this.#replaceContent([]);
    this.attachments.replace([]);
    this.options().onDraftChange?.(null);
    this.focus();
    return true;
  };

  /** Shows a stored draft. That is no edit: it isn't reported, and Undo doesn't take it back. */
  restorePayload(payload: ChatSendPayload): void {
    this.isPasted = payload.isPasted === true;
    this.#replaceContent(
      sentenceOfPayload(payload, (id) => this.skills.find(id)),
      { canUndo: false },
    );
    this.attachments.replace(payload.data.context?.files ?? []);
  }

  /** False leaves everything as it was. */
  applyContent(
    items: readonly ChatContentItem[],
    { biDashboard, files, keepsText, leavesFocus }: GivenContent = {},
  ): boolean {
    if (this.#editor.isDestroyed) return false;
    const sentence = [...(biDashboard ? [boardChip(biDashboard), " "] : []), ...sentenceOfItems(items)];
    const isFromOthers = items.some((item) => item.type === "text" && !item.isOurs);
    this.isPasted = isFromOthers || (this.isPasted && keepsText === true);
    if (!keepsText || this.isBlank.getState()) this.#replaceContent(sentence);
    else if (items.length > 0) this.#putInFront(sentence);
    else this.#putBehind(sentence);
    if (files) this.attachments.replace(files);
    if (!leavesFocus) this.focus();
    this.reportDraft();
    return true;
  }

  readonly insertSkill = (skill: ComposerSkill): void => this.#insertFrom(this.skills, skillChip(skill));

  readonly insertFileRef = (attrs: FileReferenceItem): void => this.#insertFrom(this.files, { type: "fileRef", attrs });

  readonly appendSkill = (skill: ComposerSkill): void => {
    const end = Selection.atEnd(this.#editor.state.doc).from;
    this.#insertChip(skillChip(skill), end, end);
  };

  #handleKey(event: KeyboardEvent): boolean {
    if (event.shiftKey || event.ctrlKey || event.metaKey || event.altKey) return false;
    const list = this.shownList;
    switch (event.key) {
      case "Enter":
        if (this.options().breaksLines && !list?.highlighted) return false;
        // Also when the send throws.
        event.preventDefault();
        this.#pickOrSubmit();
        return true;
      case "ArrowDown":
      case "ArrowUp":
        list?.moveHighlight(event.key === "ArrowDown" ? 1 : -1);
        return list !== undefined;
      case "Escape":
        // A dialog around the composer stays open.
        event.stopPropagation();
        this.closeLists();
        return true;
      case "Backspace":
        return this.#selectChipBeforeCursor();
      default:
        return false;
    }
  }

  #pickOrSubmit(): void {
    const { skills, files } = this;
    if (skills.isOpen && skills.highlighted) this.insertSkill(skills.highlighted);
    else if (files.isOpen && files.highlighted) this.insertFileRef(files.highlighted);
    else if (!files.isOpen || files.isInWord || files.state.getState().items.length === 0) this.submit();
  }

  /** The second Backspace then deletes it, as it does any selection. */
  #selectChipBeforeCursor(): boolean {
    const { state, view } = this.#editor;
    const { empty, $from } = state.selection;
    if (!empty || !chipOf($from.nodeBefore)) return false;
    view.dispatch(closeHistory(state.tr).setSelection(NodeSelection.create(state.doc, $from.pos - 1)));
    return true;
  }

  #insertFrom(list: TriggeredList, chip: Chip): void {
    const { state } = this.#editor;
    const { from } = state.selection;
    this.#insertChip(chip, lastTriggerPosition(list.trigger, state) ?? from, from);
    this.closeLists();
  }

  #insertChip(chip: Chip, from: number, to: number): void {
    const { state, view, schema } = this.#editor;
    const change = closeHistory(state.tr).replaceWith(from, to, schema.nodeFromJSON(chip));
    view.dispatch(change.setSelection(Selection.near(change.doc.resolve(from + 1))).scrollIntoView());
    this.focus();
  }

  #replaceContent(sentence: Sentence, { canUndo = true } = {}): void {
    this.#change((change, schema) => {
      const lines = paragraphsOf(sentence, schema);
      const { content } = change.doc;
      const difference = content.findDiffEnd(lines);
      // Lines that only get others in front aren't drawn anew: somebody may be composing a Chinese word there.
      if (difference?.a === 0) change.insert(0, lines.cut(0, difference.b));
      else change.replaceWith(0, content.size, lines);
      change.setMeta("addToHistory", canUndo);
    });
  }

  /** With an empty line between. What stands there already, as after a second click, isn't put there again. */
  #putInFront(sentence: Sentence): void {
    this.#change((change, schema) => {
      const isThere = paragraphsOf(sentence, schema).content.every((line, index) =>
        change.doc.maybeChild(index)?.eq(line),
      );
      if (!isThere) change.insert(0, paragraphsOf([...sentence, "\n"], schema));
    });
  }

  #putBehind(sentence: Sentence): void {
    this.#change((change, schema) =>
      change.insert(Selection.atEnd(change.doc).from, paragraphsOf([" ", ...sentence], schema).child(0).content),
    );
  }

  /** Text that ends in "/" opens no list here, and the caller reports the draft. */
  #change(make: (change: Transaction, schema: Schema) => void): void {
    const { state, view, schema } = this.#editor;
    const change = closeHistory(state.tr);
    make(change, schema);
    change.setSelection(Selection.atEnd(change.doc)).setMeta("preventUpdate", true);
    view.dispatch(change.scrollIntoView());
    this.closeLists();
    this.#noteEmptiness();
  }

  #noteEmptiness(): void {
    const { children } = this.#editor.state.doc;
    const isBlank = (node: Node) => (node.isText ? !node.text?.trim() : !chipOf(node));
    const isEmpty = children.length === 1 && children[0]?.childCount === 0;
    if (isEmpty) this.isPasted = false;
    this.isEmpty.setState(isEmpty);
    this.isBlank.setState(children.every((line) => line.children.every(isBlank)));
  }
}

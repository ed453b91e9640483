/*
 * Renders a composer in jsdom and drives its editor the way a user would, by letters, keys and
 * pastes. `showComposer` comes first, since the other helpers look the field up on the screen at
 * each call. Each action runs inside `act`, so React has settled before the test looks at the
 * result.
 */
import { act, fireEvent, render, screen } from "@testing-library/react";
import type { Editor } from "@tiptap/core";
import { createRef, type ReactNode } from "react";
import { vi } from "vitest";
import { ChatProvider } from "../../runtime/ChatProvider.tsx";
import type { ChatSendPayload } from "../../runtime/requests/ChatSendPayload.ts";
import type { ChatTransport } from "../../runtime/transport/ChatTransport.ts";
import { ChatComposer } from "./ChatComposer.tsx";
import type { ChatComposerHandle, ChatComposerProps } from "./ChatComposerProps.ts";

// The editor asks where its cursor stands, and jsdom has no layout.
Range.prototype.getClientRects ??= () => [] as unknown as DOMRectList;
Range.prototype.getBoundingClientRect ??= () => new DOMRect();
// Plain Event stands in where the environment has no ClipboardEvent.
globalThis.ClipboardEvent ??= Event as unknown as typeof ClipboardEvent;

type Field = HTMLElement & { editor: Editor };

/** Not a plain field of the same form. */
export const field = () => screen.getAllByRole("textbox").find((it): it is Field => "editor" in it) as Field;

/** Letter by letter, as a person does. */
export async function type(text: string): Promise<void> {
  const { view } = field().editor;
  // The state is read anew for each letter, because every dispatch replaces it and a transaction
  // must start from the current one.
  for (const letter of text) await act(async () => view.dispatch(view.state.tr.insertText(letter)));
}

export async function press(key: string, init: KeyboardEventInit = {}): Promise<void> {
  await act(async () => void fireEvent.keyDown(field(), { key, ...init }));
}

export async function paste({ text = "", html = "", files = [] as File[] }): Promise<void> {
  const getData = (format: string) => ({ "text/plain": text, "text/html": html })[format] ?? "";
  // The file name picks the case: "image.png" has no file system entry, any other name has one.
  const items = files.map((file) => ({
    getAsFile: () => file,
    webkitGetAsEntry: () => (file.name === "image.png" ? null : {}),
  }));
  await act(async () => void fireEvent.paste(field(), { clipboardData: { files, items, getData } }));
}

function Surroundings({ children }: { children: ReactNode }) {
  return (
    <ChatProvider transport={{} as ChatTransport} revealLocalFile={() => {}}>
      {children}
    </ChatProvider>
  );
}

/**
 * The initial props come after the defaults, so a test that passes its own `onSend` leaves `sent`
 * empty.
 */
export function showComposer(initialProps: Partial<ChatComposerProps> = {}) {
  const ref = createRef<ChatComposerHandle>();
  const sent: ChatSendPayload[] = [];
  const onDraftChange = vi.fn<(draft: ChatSendPayload | null) => void>();
  const composer = (props: Partial<ChatComposerProps>) => (
    <ChatComposer
      canSend
      onSend={(payload) => sent.push(payload)}
      {...{ ref, onDraftChange }}
      {...initialProps}
      {...props}
    />
  );
  const { rerender, unmount } = render(composer({}), { wrapper: Surroundings });
  return {
    sent,
    onDraftChange,
    unmount,
    handle: () => ref.current as ChatComposerHandle,
    payload: () => (ref.current as ChatComposerHandle).getPayload(),
    // Props are laid over the initial ones, not over those of an earlier change: after `change({ a
    // })`, `change({ b })` no longer passes `a`.
    change: (props: Partial<ChatComposerProps>) => rerender(composer(props)),
  };
}

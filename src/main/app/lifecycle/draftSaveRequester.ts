import { randomUUID } from "node:crypto";
import { check, strictRecord, z } from "@korvane/protocol";
import type { AppWindow } from "@korvane/shell";
import { once } from "es-toolkit";
import { IpcChannels } from "#shared/channels/IpcChannels.ts";
import { sendToWindow } from "../pageEvents.ts";

const RESEND_INTERVAL_MS = 250;
const DEFAULT_TIMEOUT_MS = 10_000;

export const DraftPrepareResult = strictRecord({ requestId: z.string().min(1).max(128), ok: z.boolean() });

/** Lets the page edit its drafts again. Only the first call counts. */
export type ReleaseDrafts = () => void;

export interface DraftSaveRequester {
  /** Asks the page to freeze its drafts and store them. After a failure they are already released. */
  acquire(options?: { timeoutMs?: number }): Promise<ReleaseDrafts>;
  /** Takes every "chat:draft:prepare-result"; only the page that was asked is heard. */
  acknowledge(pageId: number, payload: unknown): void;
}

export interface DraftSaveRequesterOptions {
  getRenderer(): AppWindow | null | undefined;
  timeoutMs?: number;
  createId?: () => string;
}

export function createDraftSaveRequester(options: DraftSaveRequesterOptions): DraftSaveRequester {
  const { getRenderer, timeoutMs: defaultTimeoutMs = DEFAULT_TIMEOUT_MS, createId = randomUUID } = options;
  const pending = new Map<string, { pageId: number; settle(failure?: Error): void }>();

  function request(page: AppWindow, requestId: string, timeoutMs: number): Promise<ReleaseDrafts> {
    return new Promise((resolve, reject) => {
      const release = once(() => sendRelease(page, requestId));
      const settle = (failure?: Error) => {
        pending.delete(requestId);
        clearTimeout(deadline);
        clearInterval(resend);
        if (!failure) return resolve(release);
        release();
        reject(failure);
      };
      // A page that is still loading hears nothing, so we ask until it answers.
      const ask = () => {
        if (!hasPage(page)) return settle(new Error("Renderer closed"));
        try {
          sendToWindow(page, IpcChannels.CHAT_COMPOSER_DRAFT_PREPARE, { requestId });
        } catch (error) {
          settle(error instanceof Error ? error : new Error("Unable to prepare drafts"));
        }
      };
      const deadline = setTimeout(() => settle(new Error("Draft save timed out")), timeoutMs);
      const resend = setInterval(ask, RESEND_INTERVAL_MS);
      pending.set(requestId, { pageId: page.id, settle });
      ask();
    });
  }

  return {
    async acquire({ timeoutMs = defaultTimeoutMs } = {}) {
      const page = getRenderer();
      if (!page || !hasPage(page)) return () => {};
      const requestId = createId();
      if (pending.has(requestId)) throw new Error("Duplicate draft save request");
      return request(page, requestId, timeoutMs);
    },

    acknowledge(pageId, payload) {
      const result = check(DraftPrepareResult, payload);
      if (!result.ok) return;
      const asked = pending.get(result.value.requestId);
      if (asked?.pageId === pageId) asked.settle(result.value.ok ? undefined : new Error("Draft save failed"));
    },
  };
}

/** A page that has crashed took its unsaved drafts with it. */
function hasPage(window: AppWindow): boolean {
  return !window.isDestroyed() && !window.isCrashed();
}

function sendRelease(page: AppWindow, requestId: string): void {
  try {
    sendToWindow(page, IpcChannels.CHAT_COMPOSER_DRAFT_RELEASE, { requestId });
  } catch {
    // A page that can't be reached has no frozen drafts left.
  }
}

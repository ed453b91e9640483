/*
 * Lets the extension open system dialogs, save pasted files, and show files, plans and chats in
 * the desktop application. Routes that open something first check the body, then ask for the
 * handler, then run it with the application in front. So a wrong body is a 400 even when no
 * handler is registered, and a handler that reports false becomes a 503. The pickers also give the
 * focus back to the store's browser afterwards.
 */
import { basename, isAbsolute } from "node:path";
import { PASTED_IN_BROWSER } from "@korvane/files";
import { MAX_CLIPBOARD_FILE_BYTES, OpenInKorvaneRequest, OpenPlanRequest, openRecord, z } from "@korvane/protocol";
import { summarizeError } from "#shared/logging/summarizeError.ts";
import { revealInFolder } from "../../../../app/files/revealInFolder.ts";
import { saveClip } from "../../../../app/files/saveClip.ts";
import { type Answer, json, OK, Refusal, requireHandler } from "../answers.ts";
import { raiseDialogParent, withAppInFront } from "../appInFront.ts";
import type { BrowserServerParts } from "../BrowserServerParts.ts";
import type { Registered } from "../Registrations.ts";
import type { Route } from "../Route.ts";
import type { ServerRequest } from "../ServerRequest.ts";

/**
 * Absolute by the rules of the system it runs on: "/a.csv" passes on every platform, "a.csv" is
 * refused.
 */
const PathRequest = openRecord({ path: z.string().refine(isAbsolute) });

/** What an extension can't do itself: the system's dialogs, files, and opening things in the application. */
export function desktopRoutes(parts: BrowserServerParts, { handlers }: Registered) {
  const { shell, logBrowserMode } = parts;

  // A cancelled dialog gives an empty list, so the path is undefined and the answer is
  // {"path":null} with a 200.
  async function pick(kind: "file" | "folder", storeId: string): Promise<Answer> {
    const [path] = await withAppInFront(parts, () => shell.dialogs.open(raiseDialogParent(shell), { pick: kind }));
    try {
      // Without a store there is no browser to go back to. A failure here is logged and dropped,
      // because the person has already chosen and the path must still be returned.
      if (storeId) await handlers.focusRuntime?.(storeId);
    } catch (error) {
      logBrowserMode("warn", "[browser-server] restore runtime focus failed", { storeId, ...summarizeError(error) });
    }
    return json(path ? { path, name: basename(path) } : { path: null });
  }

  // The handler tells by its boolean whether the thing opened. An error that it throws isn't
  // turned into the 503 but goes on to the caller.
  async function openInApp(name: string, open: () => Promise<boolean>): Promise<Answer> {
    if (!(await withAppInFront(parts, open))) throw new Refusal(503, `${name} unavailable`);
    return OK;
  }

  return {
    pickFile: desktopRoute("GET", (request) => pick("file", request.param("storeId"))),
    pickDirectory: desktopRoute("GET", (request) => pick("folder", request.param("storeId"))),
    saveClipboardFile: desktopRoute("POST", (request) => saveClipboardFile(parts, request)),

    openPath: desktopRoute("POST", async (request) => {
      const { path } = await request.readRecord(PathRequest, "absolute path required");
      const open = requireHandler(handlers.openFilePreview, "desktop preview");
      return openInApp("desktop preview", () => open(path));
    }),

    showItemInFolder: desktopRoute("POST", async (request) => {
      const { path } = await request.readRecord(PathRequest, "absolute path required");
      await revealInFolder(shell, path);
      return OK;
    }),

    openPlan: desktopRoute("POST", async (request) => {
      const plan = await request.readRecord(OpenPlanRequest, "sessionId, sourceMessageId, and planTitle required");
      const open = requireHandler(handlers.openPlan, "desktop plan");
      return openInApp("desktop plan", () => open(plan));
    }),

    openInKorvane: desktopRoute("POST", async (request) => {
      const required = "sessionId or newSession required";
      const asked = await request.readRecord(OpenInKorvaneRequest, required, "invalid body");
      // The record check accepts a body with neither field, so the rule that one of them must be
      // set is kept here.
      if (!asked.sessionId && !asked.newSession) throw new Refusal(400, required);
      const open = requireHandler(handlers.openInKorvane, "desktop chat");
      return openInApp("desktop chat", () => open(asked));
    }),
  };
}

function desktopRoute(method: Route["method"], answer: Route["answer"]): Route {
  return { method, answer, refusal: { error: "extension origin required" } };
}

async function saveClipboardFile({ shell, now, logBrowserMode }: BrowserServerParts, request: ServerRequest) {
  const tooLarge = "clipboard file exceeds size limit";
  // Refuses by the declared length before reading anything. A chunked body declares none, which
  // makes the number NaN and the comparison false, so the limit on reading below has to catch it.
  if (Number(request.header("content-length")) > MAX_CLIPBOARD_FILE_BYTES) throw new Refusal(413, tooLarge);
  // Keeps the last part of the name and replaces everything but ASCII letters, digits, "_", ".",
  // space and "-": "../../a?.txt" becomes "a_.txt".
  const name = basename(request.param("name")).replace(/[^\w. -]/g, "_");
  // These names can survive the replacement, as "a/.." does by becoming "..", but they name no
  // file.
  if (["", ".", ".."].includes(name)) throw new Refusal(400, "file name required");
  const bytes = await request.readBytes(MAX_CLIPBOARD_FILE_BYTES);
  if (!bytes) throw new Refusal(413, tooLarge);
  try {
    const tempDir = shell.app.path("temp");
    const clip = { tempDir, folder: PASTED_IN_BROWSER, bytes, ending: `-${name}` };
    // The await keeps a failed write inside this try, so that it is logged and answered with the
    // 500 below.
    return json({ path: await saveClip(clip, now()) });
  } catch (error) {
    logBrowserMode("error", "[save-clipboard-file]", summarizeError(error));
    throw new Refusal(500, "failed to save clipboard file");
  }
}

import { spawn } from "node:child_process";
import { join } from "node:path";
import { readJsonFile } from "@korvane/files";
import { check, nonEmptyText, openRecord, z } from "@korvane/protocol";
import { type Answer, Refusal } from "../http/answers.ts";
import type { Call, Handler } from "../http/routing.ts";
import { type Reader, readerOf } from "../reader.ts";
import type { World } from "../World.ts";
import { html, page } from "./page.ts";

/** app.json, which an application that runs from the workspace leaves here: how to start it a second time. */
const ApplicationCommand = openRecord({
  command: z.tuple([nonEmptyText], z.string()),
  env: z.record(z.string(), z.string()),
});

/** A form whose effect is a link into the application: only the console's own pages may post it. */
export function linkForm(linkFor: (call: Call) => string): Handler {
  return (call) => {
    if (call.request.header("origin") !== call.world.origin("console")) {
      throw new Refusal(403, "PERMISSION_DENIED", "The form was sent from another site.");
    }
    return deliverLink(call.world, linkFor(call), readerOf(call));
  };
}

/** One way or the other, never both: a login session works once. */
function deliverLink(world: World, link: string, reader: Reader): Answer {
  const { say } = reader;
  if (startApplication(world, link)) {
    const farewell = say("This tab is no longer needed.", "此标签页可以关闭了。");
    return page(reader, say("You can return to Korvane", "请返回 Korvane"), html`<p>${farewell}</p>`);
  }
  // Without its backslash, the script's end tag makes the compiler want a helper library that isn't installed.
  return page(
    reader,
    say("Opening Korvane", "正在打开 Korvane"),
    html`<p>${say("If nothing happens, use the button or copy the link.", "如果没有反应，请点击按钮或复制链接。")}</p>
      <a class="button primary" href="${link}">${say("Open Korvane", "打开 Korvane")}</a>
      <input readonly aria-label="${say("Link", "链接")}" value="${link}" onfocus="this.select()">
      <script>location.href = document.querySelector("a").href<\/script>`,
  );
}

/** No URL scheme is registered for a workspace on Linux. A second launch hands its link to the running application. */
function startApplication(world: World, link: string): boolean {
  const known = check(ApplicationCommand, readJsonFile(join(world.dir, "app.json")));
  if (!known.ok) return false;
  const [executable, ...commandArguments] = known.value.command;
  const { env } = known.value;
  const child = spawn(executable, [...commandArguments, link], { env, detached: true, stdio: "ignore" });
  // A command that can't be started has no process id, and the page offers the link instead.
  child.on("error", () => {}).unref();
  return child.pid !== undefined;
}

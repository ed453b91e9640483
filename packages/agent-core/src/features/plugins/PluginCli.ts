import { execFile } from "node:child_process";
import { existsSync, readFileSync } from "node:fs";
import { join } from "node:path";
import { promisify } from "node:util";
import { replaceFileSync } from "@korvane/files";
import { type Check, checked, nonBlankText, openRecord, z } from "@korvane/protocol";
import script from "../../../catalog/pluginCli.mjs?raw";
import type { ContextServices } from "../../ground/context/ContextServices.ts";
import { Authorization } from "./Authorization.ts";

/** Well within the time that a page waits for an answer. */
const TIME_LIMIT_MS = 10_000;

const Version = openRecord({ version: nonBlankText });
const Health = Version.extend({ skills: z.array(z.string()), isAuthorized: z.boolean() });
/** Null: there is none, or it has run out or is damaged. */
const Profile = openRecord({ authorization: Authorization.nullable().catch(null) });

/** The command-line script in a plugin's folder. A question that it doesn't answer rejects. */
export class PluginCli {
  readonly #path: string;

  constructor(
    folder: string,
    private readonly services: Pick<ContextServices, "life" | "log" | "surroundings">,
  ) {
    this.#path = join(folder, "cli.mjs");
  }

  install(): void {
    replaceFileSync(this.#path, script);
  }

  async version(): Promise<string> {
    return (await this.#ask("version", Version)).version;
  }

  health(): Promise<z.infer<typeof Health>> {
    return this.#ask("health", Health);
  }

  async authorization(): Promise<Authorization | null> {
    return (await this.#ask("profile", Profile)).authorization;
  }

  async authorize(authorization: Authorization): Promise<void> {
    await this.#ask("authorize", openRecord({ authorization: Authorization }), { authorization });
  }

  async #ask<Answer>(command: string, answer: Check<Answer>, request: object = {}): Promise<Answer> {
    const { life, surroundings } = this.services;
    life.throwIfAborted();
    this.#makeSureItIsOurs();
    const running = promisify(execFile)(process.execPath, [this.#path, command], {
      // Nothing of ours: the agent's environment holds tokens, and NODE_OPTIONS could load other code.
      env: {},
      timeout: TIME_LIMIT_MS,
      killSignal: "SIGKILL",
      signal: life,
      windowsHide: true,
    });
    // A script that ends without reading its request tells by its exit code what went wrong.
    running.child.stdin?.on("error", () => {}).end(JSON.stringify({ now: surroundings.now(), ...request }));
    try {
      const { stdout } = await running;
      life.throwIfAborted();
      return checked(answer, JSON.parse(stdout));
    } catch (cause) {
      throw new Error(`The plugin's tool did not answer "${command}"`, { cause });
    }
  }

  /**
   * The folder may have come with somebody else's backup, and merely opening a page asks the script. So one that isn't
   * exactly this release's is never run: ours takes its place, and reads the same files.
   */
  #makeSureItIsOurs(): void {
    if (!existsSync(this.#path)) throw new Error("The plugin's tool is missing");
    if (readFileSync(this.#path, "utf8") === script) return;
    this.services.log.warn("a plugin's tool was not this release's, and is replaced");
    this.install();
  }
}

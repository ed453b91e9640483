import { randomBytes } from "node:crypto";
import { hasSessionBus } from "../app/environment.ts";
import { ShellUnavailableError } from "../ShellUnavailableError.ts";
import type { Keyring } from "./KeyedStorage.ts";
import { installCommandFor, type Programs } from "./Programs.ts";
import { KEY_BYTES } from "./seal.ts";

/** Long enough for the user to type the keyring's password. */
const TIMEOUT_MS = 120_000;
const INSTALL_KEYRING = "sudo apt-get install gnome-keyring libsecret-tools dbus-user-session";
/** In what secret-tool says, in any language, when no program on the bus keeps secrets. */
const SERVICE_NAME = "org.freedesktop.secrets";

/** The desktop's keyring, through secret-tool. A failure is logged once and not remembered: the user may yet unlock it. */
export function systemKeyring(
  programs: Programs,
  appName: string,
  log: (message: string) => void,
  onMissing: (installCommand: string) => void,
): Keyring {
  let key: Promise<Uint8Array> | undefined;
  let wasLogged = false;
  return () => {
    key ??= findOrMakeKey(programs, appName, onMissing).catch((error) => {
      key = undefined;
      if (!wasLogged) log(`Secrets can't be stored. ${error}`);
      wasLogged = true;
      throw error;
    });
    return key;
  };
}

async function findOrMakeKey(
  programs: Programs,
  appName: string,
  onMissing: (installCommand: string) => void,
): Promise<Uint8Array> {
  /** Unlike a keyring that is locked or slow, this is mended by installing something. */
  function missing(reason: string, installCommand: string): ShellUnavailableError {
    onMissing(installCommand);
    return unavailable(reason, ` Install it with: ${installCommand}`);
  }
  if (!hasSessionBus(programs.env)) throw missing("this session has no message bus", INSTALL_KEYRING);
  if (!programs.has("secret-tool")) throw missing("secret-tool is missing", installCommandFor("secret-tool"));

  async function secretTool(command: string[], input?: string): Promise<string> {
    const args = [...command, "application", appName, "purpose", "secure-storage"];
    const { status, stdout, stderr } = await programs.run("secret-tool", args, { input, timeoutMs: TIMEOUT_MS });
    // A silent 1 only means that nothing was found.
    if (status === 0 || (status === 1 && !stderr)) return String(stdout).trim();
    throw stderr.includes(SERVICE_NAME) ? missing(stderr, INSTALL_KEYRING) : unavailable(stderr || "it did not answer");
  }

  let stored = await secretTool(["lookup"]);
  // A keyring that stays locked also finds nothing, but it lists its items: a new key must not replace the one in there.
  if (!stored && !(await secretTool(["search"]))) {
    await secretTool(["store", `--label=${appName} secure storage`], randomBytes(KEY_BYTES).toString("base64"));
    stored = await secretTool(["lookup"]);
  }
  const key = Buffer.from(stored, "base64");
  if (key.length !== KEY_BYTES) throw unavailable(stored ? "the key in it is damaged" : "it is locked");
  return key;
}

function unavailable(reason: string, advice = ""): ShellUnavailableError {
  return new ShellUnavailableError("keyring", `No keyring can be used (${reason}).${advice}`);
}

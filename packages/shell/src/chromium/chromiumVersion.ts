import { execFileSync } from "node:child_process";
import { findChromium } from "./findChromium.ts";

const TIMEOUT_MS = 5_000;

/** Asks the binary, since logs want the version before any browser runs. Gives "unknown" when there is none to ask. */
export function chromiumVersion(env: NodeJS.ProcessEnv): string {
  try {
    return execFileSync(findChromium(env), ["--product-version"], { env, stdio: "pipe", timeout: TIMEOUT_MS })
      .toString()
      .trim();
  } catch {
    return "unknown";
  }
}

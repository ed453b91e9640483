import { browserLocale, childEnvironment } from "@korvane/shell";
import type { KernelEnvironment } from "../kernel/kernelEnvironment.ts";

/** Logins and keys are among them. The exception tells the local services' kernel which program to start. */
const OUR_VARIABLE = /^(KORVANE_(?!TEST_CHROMIUM$)|QUORELL_|DUNMERE_|SHELL_CONTROL$)/i;

/** The user's variables without ours: a browser hands them on to every program that it opens a download with. */
export function browserEnvironment(env: KernelEnvironment, platform: string): KernelEnvironment {
  const usersOwn = Object.fromEntries(Object.entries(env).filter(([name]) => !OUR_VARIABLE.test(name)));
  // On Linux without a locale the browser ignores a download folder whose name isn't ASCII, and picked files likewise.
  return platform === "linux" ? browserLocale(childEnvironment(usersOwn)) : usersOwn;
}

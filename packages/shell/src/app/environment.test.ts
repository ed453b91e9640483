import { expect, test } from "vitest";
import { desktopEnvironment, localeOf } from "./environment.ts";

test.each([
  [{ LANG: "zh_CN.UTF-8" }, "zh-CN"],
  [{ LC_ALL: "", LC_MESSAGES: "de_DE@euro", LANG: "zh_CN" }, "de-DE"],
  [{ LC_ALL: "C.UTF-8", LANG: "zh_CN" }, "en-US"],
  [{}, "en-US"],
])("the locale of %j is %s", (env, locale) => {
  expect(localeOf(env)).toBe(locale);
});

test("a detached child gets the desktop's variables, no others, and the test's only when unpackaged", () => {
  const inputMethod = { GTK_IM_MODULE: "fcitx", XMODIFIERS: "@im=fcitx" };
  const env = { DISPLAY: ":1", ...inputMethod, API_TOKEN: "secret", SHELL_CONTROL: "/socket" };
  const desktop = { DISPLAY: ":1", ...inputMethod, NO_AT_BRIDGE: "1", DBUS_SESSION_BUS_ADDRESS: "disabled:" };
  expect(desktopEnvironment(env, false)).toEqual(desktop);
  expect(desktopEnvironment(env, true)).toEqual({ ...desktop, SHELL_CONTROL: "/socket" });
});

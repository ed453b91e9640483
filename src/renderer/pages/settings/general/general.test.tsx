/*
 * Drives the settings page as a user would and compares what it shows with what was sent or
 * stored. showGeneral puts a small profile service behind fetch and returns it, so that a test can
 * make it refuse requests midway. The name field is disabled while its profile loads or saves, and
 * the helpers use that to know when to go on. The language and closing tests call showSettings
 * directly and watch the agent or a stubbed bridge instead.
 */
import { fireEvent, screen, waitFor } from "@testing-library/react";
import { userEvent } from "@testing-library/user-event";
import { expect, test, vi } from "vitest";
import { currentLanguage } from "../../../i18n/i18n.ts";
import { identityMeQueryKey } from "../../../shell/access/accessContextQuery.ts";
import { queryClient } from "../../../shell/operations/queryClient.ts";
import { choose, settle, showSettings } from "../settingsPage.fixture.tsx";

const PROFILE = "/identity/v1/workspaces/c1/members/me/profile";

/** A service that keeps the profile, and refuses whatever `refuses` names. */
async function showGeneral(profile: object = { displayName: "Ann Lee", avatarUrl: null, status: "active" }) {
  const service = { profile, changes: [] as unknown[], refuses: "" };
  const page = await showSettings("general", undefined, ({ fetch }) => {
    fetch.mockImplementation(async (url, { method, body }) => {
      // Method and URL are matched as one text, so "PATCH" refuses saves while reads still work,
      // and "GET" does the opposite.
      if (service.refuses && `${method} ${url}`.includes(service.refuses)) return new Response("", { status: 500 });
      if (url.endsWith("oss-sts-token")) {
        const data = { accessKeyId: "a", accessKeySecret: "s", securityToken: "t", expiration: "soon" };
        return Response.json({ success: true, data });
      }
      // Whatever else the page asks for gets an empty successful reply.
      if (!url.endsWith(PROFILE)) return new Response("");
      if (method === "PATCH") {
        service.changes.push(JSON.parse(String(body)));
        // Merged, so that a change of one property still answers with the whole profile.
        service.profile = { ...service.profile, ...JSON.parse(String(body)) };
      }
      return Response.json(service.profile);
    });
  });
  // The field is enabled only with a profile, so each test starts from a loaded one.
  await untilSaved();
  return { ...page, service };
}

const name = () => screen.getByRole<HTMLInputElement>("textbox", { name: "Display Name" });
const untilSaved = () => waitFor(() => expect(name()).toBeEnabled());

async function enter(text: string): Promise<void> {
  await userEvent.clear(name());
  await userEvent.type(name(), text);
  // Leaving the field is what commits the text.
  await userEvent.tab();
  await untilSaved();
}

test("a name is trimmed, saved once and known to the rest of the window; a bad or refused one is taken back", async () => {
  const { service, toasts } = await showGeneral();
  const queryKey = identityMeQueryKey("a1", "c1");
  queryClient.setQueryData(queryKey, { member: { id: "m1", displayName: "Ann Lee" }, roles: ["owner"] });

  // "Ann Lee " trims to the saved name and sends nothing, " A  " is too short and raises a toast,
  // and "  An  " is sent as "An". That makes one change in all.
  for (const text of ["Ann Lee ", " A  ", "  An  "]) await enter(text);
  expect(name()).toHaveValue("An");
  expect(service.changes).toEqual([{ displayName: "An" }]);
  // The reply is merged into the cached member: its id and the roles stay, while avatarUrl and
  // status are added.
  expect(queryClient.getQueryData(queryKey)).toEqual({
    member: { id: "m1", displayName: "An", avatarUrl: null, status: "active" },
    roles: ["owner"],
  });
  // The merged entry is marked stale as well, so it isn't taken for the service's own answer.
  expect(queryClient.getQueryState(queryKey)?.isInvalidated).toBe(true);

  service.refuses = "PATCH";
  // maxLength drops the 31st letter. The remaining 30 raise the limit notice but are a valid name,
  // so the request goes out and is refused.
  await enter("x".repeat(31));
  expect(name()).toHaveValue("An");
  expect(toasts).toEqual([
    "Display name must be between 2 and 30 characters",
    "Character limit reached (30/30)",
    "Failed to save display name. Please try again.",
  ]);
});

test("a name that is being typed when the page goes away is saved", async () => {
  const { service, leave } = await showGeneral();
  await userEvent.type(name(), "son");
  // No Tab or Enter comes first, so leaving itself has to save "Ann Lee" plus "son".
  leave();
  await waitFor(() => expect(service.changes).toEqual([{ displayName: "Ann Leeson" }]));
});

test("a profile that couldn't be read offers Retry, and until then nothing can be overwritten", async () => {
  const { service } = await showGeneral();
  service.refuses = "GET";
  // The first reading went well. Going to another section and back asks for the profile again, and
  // this time it is refused.
  await userEvent.click(screen.getByRole("button", { name: "Usage" }));
  await userEvent.click(screen.getByRole("button", { name: "General" }));
  const retry = await screen.findByRole("button", { name: "Retry" });
  expect(screen.queryByRole("textbox", { name: "Display Name" })).toBeNull();
  service.refuses = "";
  await userEvent.click(retry);
  await untilSaved();
  expect(name()).toHaveValue("Ann Lee");
});

test("only small JPG and PNG files can be cropped, and the same one can be chosen again", async () => {
  const { toasts } = await showGeneral();
  const chooser = document.querySelector<HTMLInputElement>("input[type=file]");
  // The bytes are all zero, as only the type and the size matter for the checks.
  const file = (type: string, size: number) => new File([new Uint8Array(size)], "a", { type });
  vi.stubGlobal("URL", Object.assign(URL, { createObjectURL: () => "blob:a", revokeObjectURL: vi.fn() }));
  const limit = 2 * 1024 * 1024;
  // Two GIFs in a row must raise two toasts. The PNG is one byte over the limit, at 2097153.
  for (const picture of [file("image/gif", 1), file("image/gif", 1), file("image/png", limit + 1)]) {
    fireEvent.change(chooser as HTMLInputElement, { target: { files: [picture] } });
  }
  expect(toasts).toEqual([
    ...Array(2).fill("Only JPG or PNG images are supported"),
    "Image size must be 2MB or smaller",
  ]);
  // Exactly 2097152 bytes is still accepted.
  fireEvent.change(chooser as HTMLInputElement, { target: { files: [file("image/png", limit)] } });
  expect(await screen.findByRole("dialog", { name: "Upload Avatar" })).toBeVisible();

  const zoom = screen.getByRole("slider", { name: "Zoom" });
  // Zoom starts at its lowest value, 1, so zooming out changes nothing. Three presses the other
  // way come to 1.3, a tenth each.
  await userEvent.click(screen.getByRole("button", { name: "Zoom out" }));
  expect(zoom).toHaveValue("1");
  for (let press = 0; press < 3; press++) await userEvent.click(screen.getByRole("button", { name: "Zoom in" }));
  expect(zoom).toHaveValue("1.3");
  // A file that only claims to be a picture.
  fireEvent.error(document.querySelector(".reactEasyCrop_Image") as Element);
  expect(toasts.at(-1)).toBe("Failed to upload avatar");
  expect(screen.queryByRole("dialog", { name: "Upload Avatar" })).toBeNull();
});

// The page and the agent name Chinese differently: zh-TW gives zh-CN for the one and zh-Hans for
// the other. A system language that is neither Chinese nor English, here fr-FR, ends as English.
test.each([
  { systemLocale: "zh-TW", language: "zh-CN", uiLocale: "zh-Hans" },
  { systemLocale: "fr-FR", language: "en", uiLocale: "en" },
])("on a system in $systemLocale, following it means $language", async ({ systemLocale, language, uiLocale }) => {
  const told: unknown[] = [];
  const { bridge } = await showSettings("general", (_action, params) => void told.push(params));
  localStorage.setItem("korvane.language.c1", "en");
  bridge("getLocale").mockResolvedValue(systemLocale);
  // The page turns Chinese with this choice, so the next one has to find the field and its option
  // by their Chinese names.
  await choose("Language", "Simplified Chinese");
  await choose("语言", "跟随系统");
  // Following the system is stored as no entry at all, hence the null.
  expect([currentLanguage(), localStorage.getItem("korvane.language.c1"), told.at(-1)]).toEqual([
    language,
    null,
    { uiLocale },
  ]);
  // The current language is kept outside the page's components, so it is put back to English for
  // the test that follows.
  if (language !== "en") await choose("语言", "英语");
});

test("a language that the agent refuses is taken back in the list, the storage and the page", async () => {
  await showSettings("general", () => {
    // Runs when the agent is told. By then the page and the storage must already hold the new
    // language, or the undoing checked below would prove nothing.
    expect([currentLanguage(), localStorage.getItem("korvane.language.c1")]).toEqual(["zh-CN", "zh-CN"]);
    throw new Error("Not now");
  });
  await choose("Language", "Simplified Chinese");
  expect(screen.getByRole("combobox", { name: "Language" })).toHaveTextContent("Follow system");
  // Nothing was stored before, so the undoing has to remove the entry and not write a language
  // into it.
  expect([currentLanguage(), localStorage.getItem("korvane.language.c1")]).toEqual(["en", null]);
});

test("what closing the window does is asked on Windows only; unread it can't be changed, and unsaved it goes back", async () => {
  // The first get fails and later ones answer "hide", so the first visit finds the field disabled
  // and the second finds it usable.
  const closeBehavior = {
    get: vi.fn().mockRejectedValueOnce(new Error("No answer")).mockResolvedValue("hide"),
    set: vi.fn(),
  };
  const { toasts } = await showSettings("general");
  expect(screen.queryByRole("combobox", { name: "When closing the window" })).toBeNull();
  // Stubbed with the page already open, so the setting appears only once comeBack has left the
  // section and returned.
  vi.stubGlobal("desktopAPI", { platform: "win32" });
  vi.stubGlobal("systemAPI", { closeBehavior });
  const comeBack = async () => {
    await userEvent.click(screen.getByRole("button", { name: "Usage" }));
    await userEvent.click(screen.getByRole("button", { name: "General" }));
    await settle();
    return screen.getByRole("combobox", { name: "When closing the window" });
  };
  expect(await comeBack()).toBeDisabled();
  const select = await comeBack();
  expect(select).toHaveTextContent("Minimize to tray");

  // The refused "quit" must reach set once and then give way to the stored "hide".
  closeBehavior.set.mockRejectedValue(new Error("Disk full"));
  await choose("When closing the window", "Quit Korvane");
  expect(select).toHaveTextContent("Minimize to tray");
  expect([closeBehavior.set.mock.calls, toasts]).toEqual([
    [["quit"]],
    ["Failed to load the window close preference.", "Failed to save the window close preference."],
  ]);
});

import { isLoginPage } from "@korvane/protocol";
import type { PageObserver } from "../../launcher/hooks/PageHooks.ts";
import type { OpenStore } from "../OpenStore.ts";

/** Who leaves a login page may have signed in there, also by a message or with a phone, where no password is typed. */
export function noticeSignIns(store: Pick<OpenStore, "rulePack" | "cookies">): PageObserver {
  const atLogin = new Set<string>();
  return ({ pageId, url }) => {
    if (store.rulePack && isLoginPage(url, store.rulePack)) atLogin.add(pageId);
    else if (atLogin.delete(pageId)) store.cookies?.noteSignIn();
  };
}

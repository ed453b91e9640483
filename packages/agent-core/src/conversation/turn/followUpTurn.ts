import { announce } from "./announce.ts";
import { modelInputOf } from "./modelInput.ts";
import type { Run } from "./Run.ts";

/**
 * After a completed turn: lets the model name a new session and suggest what to ask next. `overtaken` stops that for
 * something more urgent; call it again later.
 */
export async function followUpTurn(run: Run, contextLife: AbortSignal, overtaken: AbortSignal): Promise<void> {
  const { services, turn } = run;
  const { store, model } = services;
  // Asked again after every wait: the session may have been renamed, continued or deleted, the store closed.
  const current = () => (contextLife.aborted ? undefined : store.sessions.find(turn.sessionId));
  const isStillLatest = () => current() !== undefined && store.turns.latestOf(turn.sessionId)?.id === turn.id;
  const session = current();
  if (!session || session.parent || !isStillLatest() || store.turns.find(turn.id)?.status !== "completed") return;
  const input = modelInputOf(run);

  if (!session.isTitleSettled) {
    store.sessions.update(session.id, { isTitleSettled: true });
    const title = (await model.title(input, overtaken))?.trim();
    if (overtaken.aborted) {
      if (current()) store.sessions.update(session.id, { isTitleSettled: false });
      return;
    }
    if (title && current()?.titleSource === "auto") {
      const renamed = store.sessions.update(session.id, { title });
      announce(services, renamed, { type: "CUSTOM", name: "SESSION_TITLE_UPDATED", value: { title } });
    }
  }
  const recommendations = await model.followUps(input, overtaken);
  if (recommendations.length === 3 && isStillLatest()) {
    const advised = store.sessions.update(session.id, { recommendations });
    announce(services, advised, { type: "SESSION_RECOMMENDATION_READY", recommendations });
  }
}

/*
 * Lets the model set up a plugin in two calls, with the user's consent between them. "start"
 * prepares the files as needed and, if consent is required, returns a card for the model to pass
 * to `request_user_waiting`. "finish" looks up that card and its answer in the transcript, then
 * signs in or declines. No object lives from one call to the next: the stored setup, tied to the
 * logical turn, and the transcript carry everything.
 */
import { openRecord, WaitingAnswer, WaitingCard, z } from "@korvane/protocol";
import { isEqual, omit } from "es-toolkit";
import { lastingChange } from "../../conversation/tools/lastingChange.ts";
import type { ToolRun } from "../../conversation/tools/Tool.ts";
import { defineTool, type Tool } from "../../conversation/tools/Tool.ts";
import { resultsOf } from "../../conversation/turn/resultsOf.ts";
import type { SignInOnPlatform } from "./Authorization.ts";
import type { Plugin } from "./Plugin.ts";
import { PluginSetup } from "./PluginSetup.ts";
import { PLUGIN_CATALOG } from "./pluginCatalog.ts";

/**
 * The card offers this id and `hasUserAuthorized` looks for it, so both must use the same one.
 */
const AUTHORIZE = "authorize";

/**
 * The cards stay unchecked, since they are only compared as a whole.
 */
const Started = openRecord({
  plugin: z.string(),
  question: openRecord({ cards: z.array(z.unknown()) }),
});
const Answered = openRecord({ cards: z.array(WaitingCard), answers: z.array(WaitingAnswer) });

/** The question goes through `request_user_waiting`, the only call whose questions and answers the pages show. */
export const pluginSetupTool = (pluginNamed: (name: string) => Plugin, signIn?: SignInOnPlatform): Tool =>
  defineTool({
    name: "plugin_setup",
    description:
      'Installs, updates or authorizes a plugin, as its state calls for. If step "start" returns a question, ask it, ' +
      'unchanged, with request_user_waiting. Then, whatever the answer, call step "finish". Without one, all is done.',
    isRare: true,
    writes: true,
    needsMainSession: true,
    args: openRecord({ plugin: z.enum(PLUGIN_CATALOG.map(({ name }) => name)), step: z.enum(["start", "finish"]) }),
    prepare: ({ plugin: name, step }, scope) => ({
      operation:
        step === "start"
          ? lastingChange("plugin", scope.run, scope.run.say("plugins.setUp"), name, { name })
          : undefined,
      async work() {
        const { run, toolCallId } = scope;
        const plugin = pluginNamed(name);
        // Made anew for each call. "finish" takes up what "start" began because both have the same
        // logical turn id; if a page has set the state in between, the setup is gone and "finish"
        // throws.
        const setup = new PluginSetup(plugin, run.turn.logicalTurnId);
        const data =
          step === "start" ? await start(plugin, setup, run, toolCallId) : await finish(plugin, setup, run, signIn);
        // Read after the step, so a first install reports "pending_auth" after "start" and
        // "installed" after a successful "finish".
        return { ok: true, data: { plugin: name, state: plugin.standing.state, ...data } };
      },
    }),
  });

async function start(plugin: Plugin, setup: PluginSetup, { signal, say }: ToolRun, toolCallId: string) {
  const { needsAuthorization, ...done } = await setup.begin(signal);
  // An update whose authorization still holds ends here, with only its kind and version.
  if (!needsAuthorization) return done;
  const name = plugin.displayName;
  const card = {
    // An answer to an earlier one doesn't count for this one.
    id: `authorization_${toolCallId}`,
    title: say("plugins.askToAuthorize", { name }),
    description: say("plugins.whatIsRead"),
    selectionMode: "single",
    options: [
      { id: AUTHORIZE, label: say("plugins.authorize") },
      { id: "decline", label: say("plugins.notNow") },
    ],
  };
  return { ...done, question: { cards: [card] } };
}

async function finish(plugin: Plugin, setup: PluginSetup, run: ToolRun, signIn?: SignInOnPlatform) {
  // Throws if the question was never asked, which leaves the setup open. A refusal ends it: a
  // first install becomes "install_failed" and loses its files, while renewing an authorization
  // that is still valid goes back to "installed".
  if (!hasUserAuthorized(plugin, run)) {
    setup.decline();
    return { authorized: false };
  }
  // Comes after the refusal, so a user can decline even where no sign-in is connected.
  if (!signIn) throw new Error(run.say("plugins.signInNotConnected"));
  const authorization = signIn(run.services.surroundings.now());
  await setup.complete(authorization);
  // The model learns the user's name, not the rest of the authorization.
  return { authorized: true, userName: authorization.profile.userName };
}

/** The model's word doesn't count: only the user's stored answer to the very question that "start" worded. */
function hasUserAuthorized({ offer }: Plugin, run: ToolRun): boolean {
  // The latest "start" for this very plugin; one for another plugin in the same chat doesn't
  // count.
  const started = resultsOf(run.transcript, "plugin_setup", Started).findLast(({ plugin }) => plugin === offer.name);
  const answered = resultsOf(run.transcript, "request_user_waiting", Answered).findLast(({ cards }) => {
    // These fields aren't on the card that "start" made, and with them the comparison would fail.
    // Everything else must match, so a reworded label means that the question wasn't asked.
    const asked = cards.map((card) => omit(card, ["index", "totalCount", "kind"]));
    return isEqual(asked, started?.question.cards);
  });
  if (!answered) throw new Error('The user has not been asked the question that step "start" returned.');
  // The choice must be exactly this one: ["authorize"] agrees, while ["decline"], an empty choice
  // or both options together count as a no.
  return answered.answers.some(({ selectedOptionIds }) => isEqual(selectedOptionIds, [AUTHORIZE]));
}

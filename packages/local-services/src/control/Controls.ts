import { checked, isPlainObject, nonBlankText, oneOf, openRecord, strictRecord, z } from "@korvane/protocol";
import type { CallFilter, CallRecord, RecordedCall } from "../http/CallRecord.ts";
import { Fault, type Faults } from "../http/Faults.ts";
import { createSignInLink, openLogin, type Tokens } from "../logins.ts";
import { AUTHORIZATION_PATH, decideAuthorization } from "../pages/authorizationPage.ts";
import { followHandoff } from "../pages/handoff.ts";
import { HANDOFF_PATH, SIGN_IN_PATH } from "../pages/sites.ts";
import { errorReportService, eventsInEnvelope } from "../routes/measurements.ts";
import { addNotification, NewNotification } from "../routes/notifications.ts";
import { NewRelease, publishRelease } from "../routes/releases.ts";
import type { SeedName } from "../seed.ts";
import type { Identity, Notification, Release, State } from "../state.ts";
import type { World } from "../World.ts";

export type Patch<Value> = Value extends unknown[] ? Value : { [Key in keyof Value]?: Patch<Value[Key]> };

/** Whatever is left out is taken from the state's `visitor`: Ann at Acme, unless a test has changed that. */
export const Who = openRecord({ account: nonBlankText.optional(), company: nonBlankText.optional() });
export type Who = z.infer<typeof Who>;

export const ClockChange = oneOf([
  strictRecord({ now: oneOf([z.number(), z.iso.datetime()]) }),
  strictRecord({ advanceMs: z.number() }),
  strictRecord({ real: z.literal(true) }),
]);
export type ClockChange = z.infer<typeof ClockChange>;

/** What a test does to the services from outside. */
export class Controls {
  constructor(
    protected readonly world: World,
    private readonly record: CallRecord,
    private readonly faults: Faults,
  ) {}

  calls(filter?: CallFilter): RecordedCall[] {
    return this.record.list(filter);
  }

  /** The matching calls once `count` (one) have arrived; rejects after `timeout` (15 s). */
  wait(wanted: Parameters<CallRecord["wait"]>[0]): Promise<RecordedCall[]> {
    return this.record.wait(wanted);
  }

  clearCalls(): void {
    this.record.clear();
  }

  /** Every event that the error-report service has taken, with its tags and contexts. */
  errorReports(): Record<string, unknown>[] {
    const taken = this.calls({ service: errorReportService.name }).filter(({ status }) => status === 200);
    return taken.flatMap(({ body }) => eventsInEnvelope(body));
  }

  /** Gives the function that removes it. */
  addFault(fault: Fault): () => void {
    return this.faults.add(checked(Fault, fault));
  }

  clearFaults(): void {
    this.faults.clear();
  }

  port(): number {
    return this.world.state.port;
  }

  now(): number {
    return this.world.now();
  }

  /** `now` stops the clock at that time, `real` lets it follow the machine's again. */
  setClock(change: ClockChange): void {
    this.change(({ state }) => {
      if ("advanceMs" in change) state.clock.offsetMs += change.advanceMs;
      else state.clock = { frozenAt: "now" in change ? new Date(change.now).getTime() : null, offsetMs: 0 };
    });
  }

  state(): State {
    return structuredClone(this.world.state);
  }

  /** Records are merged, anything else is replaced: `{ companies: { c1: { status: "suspended" } } }`. */
  patchState(patch: Patch<State>): void {
    this.change(({ state }) => merge(state, structuredClone(patch)));
  }

  /** Also forgets faults and calls. Port, keys and clock stay. */
  reset(seed: SeedName = "default"): void {
    this.clearFaults();
    this.clearCalls();
    this.change((world) => world.reset(seed));
  }

  /** What the sign-in page would make, without the page. */
  signIn(who: Who = {}): { sessionId: string; link: string } {
    return this.change((world) => createSignInLink(world, this.identityOf(who)));
  }

  /** The tokens of somebody who has signed in, for a test that starts behind the exchange. */
  tokens(who: Who = {}): Tokens {
    return this.change((world) => openLogin(world, this.identityOf(who)));
  }

  /** Does with an address what a person with a browser would. */
  async visit({ url, ...who }: Who & { url: string }): Promise<{ link?: string }> {
    const address = new URL(url);
    if (address.origin + address.pathname === this.world.origin("secure") + AUTHORIZATION_PATH) {
      const redirect = this.change((world) => decideAuthorization(world, address, this.identityOf(who)));
      // Like a browser, and not as a link: the application keeps its callback port until a request has come.
      await (await fetch(redirect, { redirect: "manual" })).text();
      return {};
    }
    const consolePath = address.origin === this.world.origin("console") ? address.pathname : undefined;
    return this.change((world) => {
      if (consolePath === HANDOFF_PATH) followHandoff(world, address);
      if (consolePath !== SIGN_IN_PATH) return {};
      return { link: createSignInLink(world, this.identityOf(who), address.searchParams).link };
    });
  }

  notify(notification: z.input<typeof NewNotification>): Notification {
    return this.change((world) => addNotification(world, checked(NewNotification, notification)));
  }

  release(release: z.input<typeof NewRelease>): Release {
    return this.change((world) => publishRelease(world, checked(NewRelease, release)));
  }

  private identityOf({ account, company }: Who): Identity {
    const { visitor } = this.world.state;
    return { account: account ?? visitor.account, company: company ?? visitor.company };
  }

  private change<Result>(apply: (world: World) => Result): Result {
    const result = apply(this.world);
    this.world.save();
    return result;
  }
}

function merge(target: object, patch: object): void {
  for (const [key, value] of Object.entries(patch)) {
    const current = Object.getOwnPropertyDescriptor(target, key)?.value;
    if (isPlainObject(current) && isPlainObject(value)) merge(current, value);
    else Reflect.set(target, key, value);
  }
}

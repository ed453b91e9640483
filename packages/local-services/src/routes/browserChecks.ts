import { isDeepStrictEqual } from "node:util";
import { anyFields, nonBlankText, openRecord } from "@korvane/protocol";
import { json, NO_CONTENT, Refusal } from "../http/answers.ts";
import { forMember, type MemberCall, type Service } from "../http/routing.ts";
import { refusalReason, requireEnv, requirePermittedStore } from "../stores/storeAccess.ts";
import { BROWSER_MANAGEMENT } from "./stores.ts";

const STORE = "/browser/v1/browser-envs/*";
const REFUSED_HOST = /(^|\.)blocked\.example$/;

/** The fingerprint is what the security check sees of its browser. */
const OfEnv = openRecord({ envId: nonBlankText, fingerprint: anyFields.optional() });

/** Whether a store's browser is fit for use, and where it may go. */
export const browserCheckService: Service = {
  name: "browser-management",
  host: "api",
  routes: {
    [`POST ${STORE}/self-check/start`]: forMember(startSelfCheck),
    [`GET ${STORE}/self-check/*`]: forMember(readSelfCheck),
    [`PUT ${STORE}/fingerprint-baseline`]: forMember((call) => {
      const { envId, fingerprint } = call.request.requireBody(OfEnv);
      requireEnv(requirePermittedStore(call).store, envId).fingerprintBaseline = fingerprint;
      return NO_CONTENT;
    }),
    [`POST ${BROWSER_MANAGEMENT}/domain-check`]: forMember(({ request }) => {
      const { hostname } = request.requireBody(openRecord({ hostname: nonBlankText }));
      return json({ allowed: !REFUSED_HOST.test(hostname) });
    }),
  },
};

function startSelfCheck(call: MemberCall) {
  const { world, request } = call;
  const { envId, fingerprint } = request.requireBody(OfEnv);
  const { store } = requirePermittedStore(call);
  const env = requireEnv(store, envId);
  const baseline = env.fingerprintBaseline;
  const items = [
    { key: "exit-ip", ok: !refusalReason(world, store, [env]), detail: env.ip?.address },
    ...(baseline ? [{ key: "fingerprint", ok: isDeepStrictEqual(fingerprint, baseline) }] : []),
  ];
  env.selfCheck = { id: world.nextId("check"), status: items.every(({ ok }) => ok) ? "passed" : "failed", items };
  return json(env.selfCheck);
}

/** Each environment keeps its latest. */
function readSelfCheck(call: MemberCall) {
  const envs = Object.values(requirePermittedStore(call).store.envs);
  const selfCheck = envs.find((env) => env.selfCheck?.id === call.wildcards[1])?.selfCheck;
  if (!selfCheck) throw new Refusal(404, "NOT_FOUND", "The store has no such self-check.");
  return json(selfCheck);
}

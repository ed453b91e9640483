import { findLoginByRefreshToken, type Membership, readAccessToken, requireMembership } from "../logins.ts";
import type { Identity, Login } from "../state.ts";
import type { HostRole, World } from "../World.ts";
import { type Answer, Refusal } from "./answers.ts";
import type { ServiceRequest } from "./ServiceRequest.ts";

export interface Call {
  world: World;
  request: ServiceRequest;
  /** What stood in the place of each `*` of the route's path. */
  wildcards: string[];
}

export type MemberCall = Call & Membership;
export type Handler<Given = Call> = (call: Given) => Answer | Promise<Answer>;

export interface Service {
  /** As the record of calls names it. */
  name: string;
  host: HostRole;
  /** By method and path, as in "GET /files/*". The first that matches answers. */
  routes: Record<string, Handler>;
}

export interface FoundRoute {
  service: string;
  handler: Handler;
  wildcards: string[];
}

export function findRoute(services: Service[], host: HostRole, request: ServiceRequest): FoundRoute | undefined {
  for (const service of services.filter((candidate) => candidate.host === host)) {
    for (const [pattern, handler] of Object.entries(service.routes)) {
      const wildcards = matchPattern(pattern, `${request.method} ${request.url.pathname}`);
      if (wildcards) return { service: service.name, handler, wildcards };
    }
  }
  return undefined;
}

/** What each `*` of the pattern stands for in the text, or undefined when they don't match. */
export function matchPattern(pattern: string, text: string): string[] | undefined {
  const expression = pattern.replace(/[.+?^${}()|[\]\\]/g, "\\$&").replaceAll("*", "(.*)");
  return new RegExp(`^${expression}$`).exec(text)?.slice(1);
}

/** A call that needs the application's code but nobody signed in. */
export function forApplication(handler: Handler): Handler {
  return (call) => {
    call.request.requireHeader("X-App-Code", "quorell");
    return handler(call);
  };
}

/** A call that needs a living access token of a member of the company that it names. */
export function forMember(handler: Handler<MemberCall>): Handler {
  return forApplication((call) => {
    const token = bearerOf(call.world, call.request);
    if (!token || token.expired) throw new Refusal(401, "TOKEN_EXPIRED", "The access token is missing or expired.");
    return handler({ ...call, ...requireMembership(call.world, actingAs(token.login, call.request)) });
  });
}

/** A login holds for every company of its account: the request's header says which is meant. */
export function actingAs(login: Login, request: ServiceRequest): Identity {
  return { account: login.account, company: request.header("x-korvane-company-id") ?? login.company };
}

/** Who is calling, for the record and for faults; an expired or used token still tells. */
export function identifyCaller(world: World, request: ServiceRequest): Identity | undefined {
  const refreshToken = String(Object(request.body).refreshToken);
  const login = bearerOf(world, request)?.login ?? findLoginByRefreshToken(world, refreshToken)?.[1];
  return login && actingAs(login, request);
}

function bearerOf(world: World, request: ServiceRequest) {
  const token = /^Bearer (.+)$/.exec(request.header("authorization") ?? "")?.[1];
  return token ? readAccessToken(world, token) : undefined;
}

import { isPlainObject, z } from "@korvane/protocol";
import type { ModelChunk } from "../TurnModel.ts";
import type { GatewayEcho } from "./historyOf.ts";
import { parsed } from "./parsed.ts";

const text = z.string().nullish();
export const CallPiece = z.looseObject({
  index: z.number().nullish(),
  id: text,
  type: text,
  function: z
    .object({ name: text, arguments: z.union([z.string(), z.record(z.string(), z.unknown())]).nullish() })
    .nullish(),
});

interface Call {
  index: number | null;
  id: string;
  name: string;
  json: string;
  extras: Record<string, unknown>;
}

/** Joins the streamed pieces of an answer's calls. Gateways differ in how they tell one call from the next. */
export class CallPieces {
  readonly #calls: Call[] = [];

  get isEmpty(): boolean {
    return this.#calls.length === 0;
  }

  add({ index = null, id, type, function: given, ...extras }: z.infer<typeof CallPiece>): void {
    const name = given?.name ?? "";
    const json = typeof given?.arguments === "object" ? JSON.stringify(given.arguments) : (given?.arguments ?? "");
    const call = this.#begunBy(index, id ?? "", name, json);
    if (!call) this.#calls.push({ index, id: id ?? "", name, json, extras });
    else {
      call.name ||= name;
      call.json += json;
      Object.assign(call.extras, extras);
    }
  }

  /** The first call remembers for the whole answer how its thoughts came. */
  *whole(
    { thoughtsField, details }: Pick<GatewayEcho, "thoughtsField" | "details">,
    isLastCut: boolean,
  ): Iterable<ModelChunk> {
    for (const [place, { id, name, json, extras }] of this.#calls.entries()) {
      const args = ["", "null"].includes(json.trim()) ? {} : parsed(json);
      const isCut = isLastCut && place === this.#calls.length - 1;
      const echo: GatewayEcho = {
        ...(holdsSignature(id, details) && { id }),
        ...(place === 0 && thoughtsField && { thoughtsField }),
        ...(place === 0 && details?.length && { details }),
        ...(Object.keys(extras).length > 0 && { extras }),
      };
      yield { kind: "tool", name, args: isPlainObject(args) && !isCut ? args : null, echo };
    }
  }

  /** Pieces may lack number and id, or all have the same; without a name an id says nothing, as each may have its own. */
  #begunBy(index: number | null, id: string, name: string, json: string): Call | undefined {
    const candidates = this.#calls.filter((call) => index === null || call.index === index);
    const call = (id && candidates.findLast((begun) => begun.id === id)) || candidates.at(-1);
    if (!call || !name || !call.name) return call;
    const hasOtherId = id !== "" && call.id !== "" && call.id !== id;
    return hasOtherId || call.name !== name || (json !== "" && isWhole(call)) ? undefined : call;
  }
}

/** LiteLLM keeps the signature of Gemini's call in its id, and OpenRouter finds it by that. Others refuse ids of their own. */
const holdsSignature = (id: string, details: object[] = []) =>
  id.includes("__thought__") || details.some((detail) => id !== "" && Object(detail).id === id);

const isWhole = ({ json }: Call) => isPlainObject(parsed(json));

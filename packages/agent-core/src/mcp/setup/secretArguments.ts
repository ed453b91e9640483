import { isPlainObject } from "@korvane/protocol";
import { mapValues } from "es-toolkit";
import type { SecretBox } from "../../store/SecretBox.ts";
import { McpFailure } from "../McpFailure.ts";

const SEALED = "sealed:";
/** Sealed with the text, so that no other sealed value of the store, such as a token, can pass for an argument. */
const PURPOSE = "argument:";
const SECRET_FIELD = /^(value|env|headers|auth|staticBindings)$|secret|token|password|api_?key/i;
/** Inside a binding only the value is secret. */
const BINDING_FIELD = /^(target|name)$/;
const QUOTED_RECORD = /^(authentication|config)$/;

/** A call is stored, shown in every window and recorded. The secrets in it are sealed before any of that. */
export function sealArguments(args: Record<string, unknown>, secrets: SecretBox): Record<string, unknown> {
  function seal(value: unknown, isSecret: boolean, parent: string): unknown {
    if (Array.isArray(value)) return value.map((item) => seal(item, isSecret, parent));
    if (isPlainObject(value)) {
      return mapValues(value, (inner, field) => {
        if (parent === "staticBindings" && BINDING_FIELD.test(field)) return inner;
        // Below these stand the names of servers, which say nothing about what is secret.
        const isName = parent === "mcpServers" || parent === "servers";
        const isQuoted = typeof inner === "string" && QUOTED_RECORD.test(field);
        return seal(inner, isSecret || isQuoted || (!isName && SECRET_FIELD.test(field)), field);
      });
    }
    const isPlain = typeof value === "number" || (typeof value === "string" && !value.startsWith(SEALED));
    return isSecret && isPlain ? SEALED + secrets.seal(PURPOSE + value) : value;
  }
  return Object(seal(args, false, ""));
}

export function openArguments(value: unknown, secrets: SecretBox): unknown {
  if (Array.isArray(value)) return value.map((item) => openArguments(item, secrets));
  if (isPlainObject(value)) return mapValues(value, (inner) => openArguments(inner, secrets));
  if (typeof value !== "string" || !value.startsWith(SEALED)) return value;
  const opened = secrets.open(value.slice(SEALED.length));
  if (opened?.startsWith(PURPOSE)) return opened.slice(PURPOSE.length);
  throw new McpFailure("MCP_SERVER_AUTH_FAILED", "a sealed value can't be opened here: ask the user for it again");
}

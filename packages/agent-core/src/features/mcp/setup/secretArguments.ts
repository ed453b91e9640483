import { check, isPlainObject, z } from "@korvane/protocol";
import { mapValues } from "es-toolkit";
import type { SecretBox } from "../../../ground/store/SecretBox.ts";
import { McpFailure } from "../McpFailure.ts";
import { mapSecretWords, openText, sealText } from "../secretWords.ts";

const SECRET_FIELD = /^(value|env|headers|auth|staticBindings)$|secret|token|password|api_?key/i;
/** Inside a binding only the value is secret. */
const BINDING_FIELD = /^(target|name)$/;
const QUOTED_RECORD = /^(authentication|config|transport)$/;

type Arguments = Record<string, unknown>;

/** A call is stored, shown in every window and recorded. The secrets in it are sealed before any of that. */
export function sealArguments(args: Arguments, secrets: SecretBox): Arguments {
  return mapSecrets(args, (text) => sealText(text, secrets));
}

/** Only where a secret belongs: as a server's name, say, a sealed value would come back in the clear. */
export function openArguments(args: unknown, secrets: SecretBox): Arguments {
  return mapSecrets(args, (text) => {
    const opened = openText(text, secrets);
    if (opened !== undefined) return opened;
    throw new McpFailure("MCP_SERVER_AUTH_FAILED", "a sealed value can't be opened here: ask the user for it again");
  });
}

/** A command's arguments are a list of texts. */
const Words = z.array(z.string());

function mapSecrets(args: unknown, change: (secret: string) => string): Arguments {
  function visit(value: unknown, isSecret: boolean, parent: string): unknown {
    if (Array.isArray(value)) return value.map((item) => visit(item, isSecret, parent));
    if (isPlainObject(value)) {
      return mapValues(value, (inner, field) => {
        if (parent === "staticBindings" && BINDING_FIELD.test(field)) return inner;
        // Below these stand the names of servers, which say nothing about what is secret.
        const isName = parent === "mcpServers" || parent === "servers";
        const words = field === "args" && !isSecret ? check(Words, inner) : undefined;
        if (words?.ok) return mapSecretWords(words.value, change);
        const isQuoted = typeof inner === "string" && QUOTED_RECORD.test(field);
        return visit(inner, isSecret || isQuoted || (!isName && SECRET_FIELD.test(field)), field);
      });
    }
    return isSecret && (typeof value === "number" || typeof value === "string") ? change(String(value)) : value;
  }
  return Object(visit(args, false, ""));
}

import type { McpSetupTransport, McpStaticBinding, McpTransport } from "@korvane/protocol";
import type { SecretBox } from "../../ground/store/SecretBox.ts";

/** "DB_PASS", but not what asks for it: "SSH_ASKPASS" names a program. */
const NAME = "(?:secret|token|password|(?<![a-z])pass(?:wd|phrase)?|pwd|key|authorization|credentials?|cookie)";
/** Nothing that a shell acts on: a card leaves a secret out, and must not leave out a command with it. */
const VALUE = "[^\\s\"'`;|&<>(){}]+";
const AFTER_NAME = new RegExp(`(${NAME}["']?\\s*[=:]\\s*["']?(?:(?:bearer|basic)\\s+)?)(${VALUE})`, "gi");
const IN_ADDRESS = new RegExp(`(\\w://[^\\s/?#@:]*:)(${VALUE})(?=@)`, "g");
const IS_SECRET = new RegExp(NAME, "i");
const OPTION = new RegExp(`^--?[\\w-]*${NAME}$`, "i");
const WHOLE_WORD = new RegExp(`^(?!-)${VALUE}$`);

/** Changes the secrets among a command's arguments: "--api-key KEY", "TOKEN=KEY", "shop://user:KEY@host". */
export function mapSecretWords(words: string[], change: (secret: string) => string): string[] {
  const changed = (_: string, before: string, secret: string) => before + change(secret);
  return words.map((word, place) => {
    if (OPTION.test(words[place - 1] ?? "") && WHOLE_WORD.test(word)) return change(word);
    return word.replace(AFTER_NAME, changed).replace(IN_ADDRESS, changed);
  });
}

/** "API_KEY", but "PORT=80": what a command's variables say may decide what it runs, as NODE_OPTIONS does. */
export function shownVariable({ name, value }: McpStaticBinding): string {
  return IS_SECRET.test(name) ? name : `${name}=${mapSecretWords([value], () => "***")}`;
}

const SEALED = "sealed:";
/** Sealed with the text, so that no other sealed value of the store, such as a token, can pass for an argument. */
const PURPOSE = "argument:";

export function sealText(text: string, secrets: SecretBox): string {
  return text.startsWith(SEALED) ? text : SEALED + secrets.seal(PURPOSE + text);
}

/** Undefined for what was sealed on another machine. */
export function openText(text: string, secrets: SecretBox): string | undefined {
  if (!text.startsWith(SEALED)) return text;
  const opened = secrets.open(text.slice(SEALED.length));
  return opened?.startsWith(PURPOSE) ? opened.slice(PURPOSE.length) : undefined;
}

export const sealTransport = (transport: McpTransport, secrets: SecretBox) =>
  withSecretWords(transport, (text) => sealText(text, secrets));

/** What can't be opened here stays sealed. */
export const openTransport = (transport: McpTransport, secrets: SecretBox) =>
  withSecretWords(transport, (text) => openText(text, secrets) ?? text);

export const holdsSealedWords = (transport: McpTransport) =>
  transport.kind === "stdio" && transport.args.some((word) => word.includes(SEALED));

export function withSecretWords<Transport extends McpSetupTransport>(
  transport: Transport,
  change: (secret: string) => string,
): Transport {
  return transport.kind === "stdio" ? { ...transport, args: mapSecretWords(transport.args, change) } : transport;
}

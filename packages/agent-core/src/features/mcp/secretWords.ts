import type { McpSetupTransport, McpStaticBinding, McpTransport } from "@korvane/protocol";
import type { SecretBox } from "../../ground/store/SecretBox.ts";

/** "DB_PASS", but not what asks for it: "SSH_ASKPASS" names a program. */
const NAME = "(?:secret|token|password|(?<![a-z])pass(?:wd|phrase)?|pwd|key|authorization|credentials?|cookie)";
/** Nothing that a shell acts on: a card leaves a secret out, and must not leave out a command with it. */
const VALUE = "[^\\s\"'`;|&<>(){}]+";
const AFTER_NAME = new RegExp(`(${NAME}["']?\\s*[=:]\\s*["']?(?:(?:bearer|basic)\\s+)?)(${VALUE})`, "gi");
const IN_ADDRESS = new RegExp(`(\\w://[^\\s/?#@:]*:)(${VALUE})(?=@)`, "g");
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

const SECRET_VARIABLE = new RegExp(`${NAME}|headers?$`, "i");
const HEADER = /^--headers?$/i;
/** Without what some language takes for code even so: in Ruby, "key=%x/reboot/" is a command. */
const WHOLE_VALUE = new RegExp(`^([\\w.-]*${NAME}=)[^\\s"'\`;|&<>(){}%[\\]]+(?=\\s|$)|^(--headers?=).+`, "is");
const PASSWORD = /^((?:[\w-]+=)?[\w+.-]+:\/\/[^\s/?#@:]*:)[^\s/?#@]+(?=@)/;
const HIDDEN = "***";

/**
 * A card leaves out the whole value of what is itself named as a secret, and an address's password. What merely looks like
 * one within another value may be code that the command runs, as in "--import=data:text/javascript,token=…".
 */
export function shownWords(words: string[]): string[] {
  return words.map((word, place) => {
    const before = words[place - 1] ?? "";
    if (HEADER.test(before) || (OPTION.test(before) && WHOLE_WORD.test(word))) return HIDDEN;
    return word.replace(WHOLE_VALUE, `$1$2${HIDDEN}`).replace(PASSWORD, `$1${HIDDEN}`);
  });
}

/** "API_KEY", but "PORT=80": what a command's variables say may decide what it runs, as NODE_OPTIONS does. */
export const shownVariable = ({ name, value }: McpStaticBinding): string =>
  SECRET_VARIABLE.test(name) ? name : `${name}=${value.replace(PASSWORD, `$1${HIDDEN}`)}`;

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

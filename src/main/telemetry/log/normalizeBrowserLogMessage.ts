/** The first that matches holds. */
const FIXED_MESSAGES: [RegExp, string][] = [
  [/^\[Quorell Passkey\]/, "[Quorell Passkey] extension diagnostic"],
  [/^\[download\] failed to read existing Preferences at /, "[download] failed to read existing Preferences"],
  [/^\[browser-mode\/proxy\] HTTP forwarding failed:/, "[browser-mode/proxy] HTTP forwarding failed"],
  [/^\[browser-mode\/proxy\] CONNECT forwarding failed:/, "[browser-mode/proxy] CONNECT forwarding failed"],
  [/^\[browser-mode\/proxy\] PoP error for /, "[browser-mode/proxy] PoP error"],
  [/^\[browser-mode\/proxy\] env .* token refreshed$/s, "[browser-mode/proxy] token refreshed"],
  [/^\[browser-mode\/proxy\] env .* listening on /s, "[browser-mode/proxy] listening"],
  [/^\[browser-mode\/proxy\] env /, "[browser-mode/proxy] stopped"],
  [/^\[browser-mode\] store .* closed by /s, "[browser-mode] store closed"],
];

/** Replaces a message that names a store, an address or a path with a fixed text. */
export function normalizeBrowserLogMessage(message: string): string {
  return FIXED_MESSAGES.find(([pattern]) => pattern.test(message))?.[1] ?? message;
}

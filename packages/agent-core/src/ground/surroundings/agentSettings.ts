import { isAcceptedAddress } from "@korvane/settings";

export interface AiSettings {
  /** Of the gateway, up to "/models" and "/chat/completions". */
  address?: string;
  /** What "auto" stands for. */
  model?: string;
  /** Sent instead of the user's token and company. */
  key?: string;
}

export interface AgentSettings {
  ai: AiSettings;
  /** The scripted model answers, and the tools and sign-ins that aren't connected are played. */
  isScripted: boolean;
  /** Tools may open these although they lie on this computer. */
  serviceOrigins: string[];
  home: string;
  /** The application's own, with the settings, keys and browser profiles. The home lies in it. */
  userDataFolder: string;
  /** Without one the listener refuses everybody. */
  bearerToken: string;
  version: string | undefined;
  /** Holds the built-in skills. */
  runtimeRoot: string | undefined;
  /** Where the applications and their skills are listed. */
  gatewayOrigin: string | undefined;
  /** Where the web console finds our boards. */
  boardPublishUrl: string | undefined;
  /** Serves the browser's welcome page. */
  shellWebOrigin: string | undefined;
  /** "demo" fills a new store. */
  seed: string | undefined;
  /** Multiplies every pause; time-outs stay as they are. */
  speed: number;
  /** "1" allows played faults; "never-ready" and "exit:N" spoil the start. */
  faults: string | undefined;
  recordFolder: string | undefined;
  /** After an answered waiting, go on in a new turn instead of the asking one. */
  continuesInNewTurn: boolean;
}

export function readAgentSettings(env: Record<string, string | undefined>): AgentSettings {
  const given = (name: string) => env[name]?.trim() || undefined;
  const home = given("KORVANE_HOME");
  if (!home) throw new Error("KORVANE_HOME is not set");
  const speed = Number(given("KORVANE_AGENT_SPEED"));
  const address = given("DUNMERE_AI_GATEWAY_BASE_URL") ?? "";
  return {
    ai: {
      address: isAcceptedAddress(address) ? address : undefined,
      model: given("KORVANE_AI_MODEL"),
      key: given("KORVANE_AI_KEY"),
    },
    isScripted: given("KORVANE_AGENT_SCRIPTED") === "1",
    serviceOrigins: given("KORVANE_SERVICE_ORIGINS")?.split(" ") ?? [],
    home,
    userDataFolder: given("KORVANE_USER_DATA") ?? home,
    bearerToken: given("KORVANE_HTTP_BEARER_TOKEN") ?? "",
    version: given("KORVANE_APP_VERSION"),
    runtimeRoot: given("KORVANE_WORKSPACE_RUNTIME_ROOT"),
    gatewayOrigin: given("KORVANE_GATEWAY_ORIGIN"),
    boardPublishUrl: given("KORVANE_AGENT_BOARD_PUBLISH_URL"),
    shellWebOrigin: given("KORVANE_SHELL_WEB_ORIGIN"),
    seed: given("KORVANE_AGENT_SEED"),
    speed: Number.isFinite(speed) && speed >= 0 ? speed : 1,
    faults: given("KORVANE_AGENT_FAULTS"),
    recordFolder: given("KORVANE_AGENT_RECORD"),
    continuesInNewTurn: given("KORVANE_AGENT_CONTINUE") === "new",
  };
}

import { normalizeChannel, schemeForChannel } from "@korvane/protocol";

// Filled in by the build (scripts/buildConstants.mjs); tests run the sources without them.
declare const __RELEASE_CHANNEL__: string | undefined;
declare const __APP_VERSION__: string | undefined;

export const RELEASE_CHANNEL = normalizeChannel(typeof __RELEASE_CHANNEL__ === "string" ? __RELEASE_CHANNEL__ : "prod");
export const APP_VERSION = typeof __APP_VERSION__ === "string" ? __APP_VERSION__ : "0.0.0";
/** The release as error reports name it. */
export const RELEASE_NAME = `korvane-desktop@${APP_VERSION}`;
export const DEEP_LINK_SCHEME = schemeForChannel(RELEASE_CHANNEL);

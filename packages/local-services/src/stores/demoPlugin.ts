import { createHash, createPrivateKey, generateKeyPairSync, type KeyObject } from "node:crypto";
import { type PluginAutofillRuleFile, PRICE_TRACKER_BOX_PATH, PRICE_TRACKER_ORIGIN } from "@korvane/protocol";
import { bytes } from "../http/answers.ts";
import type { Service } from "../http/routing.ts";
import type { World } from "../World.ts";
import { extensionIdOf, signCrx3, zipOf } from "./packages.ts";

const PACKAGE_PATH = "/plugins/demo.crx";
const MANIFEST = {
  manifest_version: 3,
  name: "Demo plugin",
  version: "1.0.0",
  background: { service_worker: "worker.js" },
  content_scripts: [{ matches: ["https://*/*"], js: ["scripts/mark.js"] }],
};
const FILES = [
  { name: "manifest.json", content: JSON.stringify(MANIFEST) },
  { name: "worker.js", content: "chrome.runtime.onInstalled.addListener(() => {});\n" },
  { name: "scripts/mark.js", content: 'document.documentElement.dataset.demoPlugin = "loaded";\n' },
];

const LOGIN_FORM = { regionSelector: "form", selectors: { username: "#account", password: "#password" } };
const LOGIN_RULES: PluginAutofillRuleFile = {
  schemaVersion: 1,
  pluginId: "demo",
  enabled: true,
  loginMode: "password",
  surfaces: [
    { id: "page", frame: "top", origins: ["https://demo-plugin.example"], paths: ["/login"], ...LOGIN_FORM },
    {
      id: "box",
      frame: "iframe",
      origins: [PRICE_TRACKER_ORIGIN],
      paths: [PRICE_TRACKER_BOX_PATH],
      parentOriginPatterns: ["^https://([a-z]+\\.)?amazon\\.com$"],
      ...LOGIN_FORM,
    },
  ],
};

export const pluginPackageService: Service = {
  name: "plugin-packages",
  host: "secure",
  routes: {
    [`GET ${PACKAGE_PATH}`]: ({ world }) => bytes(packageBy(publisherKey(world)), "application/x-chrome-extension"),
  },
};

/** As a launch configuration lists it. */
export function demoPluginEntry(world: World) {
  const key = publisherKey(world);
  const signed = packageBy(key);
  return {
    pluginId: LOGIN_RULES.pluginId,
    name: MANIFEST.name,
    actualVersion: MANIFEST.version,
    versionId: "v1",
    extensionId: extensionIdOf(key),
    package: {
      archiveId: "archive1",
      format: "crx3",
      sha256: createHash("sha256").update(signed).digest("hex"),
      sizeBytes: signed.length,
      downloadUrl: world.origin("secure") + PACKAGE_PATH,
    },
    autofillRules: LOGIN_RULES,
    credentials: { status: "configured", loginAccount: "acme-demo", loginPassword: "local-demo" },
  };
}

function packageBy(key: KeyObject): Buffer {
  return signCrx3(zipOf(FILES), key);
}

/** RSA, whose signature is the same every time: so is the package's digest. */
function publisherKey({ state: { keys } }: World): KeyObject {
  keys.pluginPublisher ??= generateKeyPairSync("rsa", { modulusLength: 2048 })
    .privateKey.export({ type: "pkcs8", format: "pem" })
    .toString();
  return createPrivateKey(keys.pluginPublisher);
}

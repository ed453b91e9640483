import { readJson } from "./project.mjs";

/** Values fixed when the application is built; src/shared/release.ts reads them. */
export const buildConstants = {
  __RELEASE_CHANNEL__: JSON.stringify(process.env.KORVANE_RELEASE_CHANNEL ?? "prod"),
  __APP_VERSION__: JSON.stringify(readJson("package.json").version),
};

// Serves the page that shows every component of the kit in every state, and reloads it on every change.
import { installPackages } from "./setup.mjs";

installPackages();

// Imported only now: on a fresh machine the packages it needs have just arrived.
const { createServer } = await import("vite");
const { galleryConfig } = await import("./kitGalleryConfig.mjs");

const server = await createServer(galleryConfig());
await server.listen();
server.printUrls();

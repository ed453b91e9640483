import { whenUnhandled } from "./whenUnhandled.page.ts";

/** Takes away what makes a window feel like a browser: following links, new tabs, opening dropped files, closing. */
export function guardPage(openLink: (url: string) => void): void {
  // Chromium asks before it closes such a page, and the main process answers for the user.
  addEventListener("beforeunload", (event) => event.preventDefault());

  const followLink = (event: MouseEvent) => {
    const link = event.composedPath().find((node) => node instanceof HTMLAnchorElement);
    if (!link || event.button > 1) return;
    const wantsNewWindow =
      (link.target !== "" && link.target !== "_self") || event.button === 1 || event.ctrlKey || event.shiftKey;
    const isWebLink = /^https?:$/.test(link.protocol);
    if (!wantsNewWindow && (!isWebLink || link.origin === origin)) return;
    // A link that only the page can follow would open an empty browser window.
    event.preventDefault();
    if (isWebLink) openLink(link.href);
  };
  whenUnhandled("click", followLink);
  whenUnhandled("auxclick", followLink);

  whenUnhandled("keydown", (event) => {
    if (event.ctrlKey && /^[nt]$/i.test(event.key)) event.preventDefault();
  });

  const refuseFiles = (event: DragEvent) => {
    const isFileInput = event.target instanceof HTMLInputElement && event.target.type === "file";
    if (!isFileInput && event.dataTransfer?.types.includes("Files")) event.preventDefault();
  };
  whenUnhandled("dragover", refuseFiles);
  whenUnhandled("drop", refuseFiles);
}

/** Lets the page's buttons send the messages that they carry to the application, while it frames this page. */
export default function passRequestsOn(applicationOrigin: string): void {
  if (parent === window) return;
  for (const button of document.querySelectorAll<HTMLButtonElement>("button[data-message]")) {
    button.hidden = false;
    button.addEventListener("click", () => {
      const message = { ...JSON.parse(button.dataset.message ?? ""), requestId: crypto.randomUUID() };
      parent.postMessage(message, applicationOrigin);
    });
  }
}

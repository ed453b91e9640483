import { sendMessage } from "../messages.ts";

const STATUS_ATTRIBUTE = "data-kv-sidepanel-status";

/** Only a click may open a side panel. The application makes one over DevTools, on this unseen spot in the corner. */
export function placeSidePanelTrigger(): void {
  const trigger = document.createElement("div");
  trigger.id = "__kv_sp_trigger__";
  trigger.style.cssText = "all:initial;position:fixed;left:0;top:0;width:2px;height:2px;z-index:2147483647";
  // The field that has the focus keeps it.
  trigger.addEventListener("mousedown", (event) => event.preventDefault());
  trigger.addEventListener("click", async (event) => {
    if (!event.isTrusted) return;
    trigger.setAttribute(STATUS_ATTRIBUTE, "pending");
    if (await sendMessage({ type: "open-side-panel" })) trigger.setAttribute(STATUS_ATTRIBUTE, "done");
    else trigger.removeAttribute(STATUS_ATTRIBUTE);
  });
  document.documentElement.append(trigger);
}

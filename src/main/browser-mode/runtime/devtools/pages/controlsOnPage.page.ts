const ROLES = ["button", "link", "checkbox", "menuitem", "radio", "tab", "switch", "combobox"];
export const INTERACTIVE = `a, button, input:not([type="hidden"]), select, textarea, ${ROLES.map((role) => `[role="${role}"]`)}`;

/** What a user could click or fill in, on screen or further up and down. */
export function controlsOnPage(): Element[] {
  return [...document.querySelectorAll(INTERACTIVE)].filter((element) => element.checkVisibility());
}

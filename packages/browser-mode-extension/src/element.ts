type Tag = keyof HTMLElementTagNameMap;

/** Texts become text, never markup. */
export function element<Name extends Tag>(
  name: Name,
  properties: Partial<HTMLElementTagNameMap[Name]>,
  ...children: (Node | string)[]
): HTMLElementTagNameMap[Name] {
  const created = Object.assign(document.createElement(name), properties);
  created.append(...children);
  return created;
}

/** Stands in the place of what couldn't be loaded. */
export function failedState(text: string, retryLabel: string, retry: () => void): HTMLElement {
  const button = element("button", { className: "small", onclick: retry }, retryLabel);
  return element("p", { className: "notice bad row", role: "alert" }, text, button);
}

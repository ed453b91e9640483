/** Scripts have drawn their form by then, and the one before it has faded out. */
const SETTLED_MS = 2000;

/** Whether the page asks for a password or a code, once it is there. */
export default async function asksForSecret(): Promise<boolean> {
  if (document.readyState === "loading")
    await new Promise((resolve) => document.addEventListener("DOMContentLoaded", resolve));
  await new Promise((resolve) => setTimeout(resolve, SETTLED_MS));
  const fields = document.querySelectorAll("[type=password], [autocomplete=one-time-code]");
  return [...fields].some((field) => field.checkVisibility({ visibilityProperty: true }));
}

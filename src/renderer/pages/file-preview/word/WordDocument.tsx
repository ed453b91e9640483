import { escapeRegExp } from "es-toolkit";
import { type MouseEvent, useLayoutEffect, useRef, useState } from "react";
import { ExternalLinkDialog } from "../../../markdown/ExternalLinkDialog.tsx";

/**
 * Shows a rendered document in a tree of its own: its styles, made from what is in the file, reach nothing else. Nor can
 * they put anything in front of the application, since the layout is contained.
 */
export function WordDocument({ nodes }: { nodes: Node[] }) {
  const hostRef = useRef<HTMLDivElement>(null);
  const [askedUrl, setAskedUrl] = useState<string>();

  useLayoutEffect(() => {
    const host = hostRef.current;
    if (!host) return;
    const root = host.shadowRoot ?? host.attachShadow({ mode: "open" });
    root.replaceChildren(...nodes);
    // The library sets the counters of lists on the whole page.
    for (const style of root.querySelectorAll("style"))
      style.textContent = style.textContent.replaceAll(":root", ":host");
    return addFonts(root);
  }, [nodes]);

  /** A link leads to a place in the document, or asks before it opens a web page. Any other is dead. */
  function followLink(event: MouseEvent): void {
    const link = event.nativeEvent.composedPath().find((it) => it instanceof HTMLAnchorElement);
    const address = link?.getAttribute("href");
    if (!address) return;
    event.preventDefault();
    if (address.startsWith("#")) hostRef.current?.shadowRoot?.getElementById(address.slice(1))?.scrollIntoView();
    else if (/^https?:/i.test(address)) setAskedUrl(address);
  }

  return (
    <div className="contain-layout h-full overflow-auto bg-white">
      {/* biome-ignore lint/a11y/noStaticElementInteractions: it hears the clicks on the links in it */}
      {/* biome-ignore lint/a11y/useKeyWithClickEvents: a link makes a click of the Enter key */}
      <div
        data-slot="word-document"
        ref={hostRef}
        className="mx-auto max-w-215 select-text p-8"
        onClick={followLink}
        onAuxClick={followLink}
      />
      {askedUrl && <ExternalLinkDialog url={askedUrl} onClose={() => setAskedUrl(undefined)} />}
    </div>
  );
}

/**
 * Browsers take fonts only from the page's own styles. Those that the application is written in can't be replaced, in
 * whatever case they are named: a file could make "Reject" read as "Allow".
 */
function addFonts(root: ShadowRoot): () => void {
  const styles = getComputedStyle(document.body);
  const ownFamilies = ["--font-sans", "--font-mono"]
    .flatMap((name) => styles.getPropertyValue(name).split(","))
    .map((family) => escapeRegExp(family.replace(/["']/g, "").trim()));
  const isOurs = new RegExp(`^"?(${ownFamilies.join("|")})"?$`, "iu");
  const rules = [...root.styleSheets].flatMap(({ cssRules }) => [...cssRules]);
  const fonts = rules.flatMap((rule) => {
    if (!(rule instanceof CSSFontFaceRule)) return [];
    const { fontFamily, fontWeight, fontStyle } = rule.style;
    const descriptors = { weight: fontWeight || "normal", style: fontStyle || "normal" };
    const font = new FontFace(fontFamily.replaceAll('"', ""), rule.style.getPropertyValue("src"), descriptors);
    return isOurs.test(font.family) ? [] : [font];
  });
  for (const font of fonts) document.fonts.add(font);
  return () => {
    for (const font of fonts) document.fonts.delete(font);
  };
}

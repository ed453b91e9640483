import type { PageTarget } from "../ChromiumBrowser.ts";
import { ignoreDevToolsError } from "../devtools/DevToolsPipe.ts";

/** Where the browser draws without a graphics card, tells the page so by the preference that spares the costly effects. */
export async function reduceTransparency({ browser, page }: PageTarget): Promise<void> {
  const info = await browser.send("SystemInfo.getInfo").catch(ignoreDevToolsError);
  if (!info?.gpu.featureStatus?.gpu_compositing?.endsWith("_software")) return;
  const features = [{ name: "prefers-reduced-transparency", value: "reduce" }];
  page.post("Emulation.setEmulatedMedia", { features });
}

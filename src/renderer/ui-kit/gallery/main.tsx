/*
 * Starts the gallery page: the language is switched and awaited before the first render, so
 * nothing is drawn before that switch has finished.
 */
import { StrictMode } from "react";
import { createRoot } from "react-dom/client";
import { changeLanguage } from "../../i18n/i18n.ts";
import { LocalizedKit } from "../../i18n/LocalizedKit.tsx";
import { Gallery } from "./Gallery.tsx";
import { galleryLanguage } from "./say.ts";

await changeLanguage(galleryLanguage());
createRoot(document.getElementById("app") ?? document.body).render(
  <StrictMode>
    <LocalizedKit>
      <Gallery />
    </LocalizedKit>
  </StrictMode>,
);

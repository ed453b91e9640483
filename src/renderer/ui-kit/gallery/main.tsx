import { StrictMode } from "react";
import { createRoot } from "react-dom/client";
import { Gallery } from "./Gallery.tsx";
import { galleryLanguage } from "./say.ts";

document.documentElement.lang = galleryLanguage();
createRoot(document.getElementById("app") ?? document.body).render(
  <StrictMode>
    <Gallery />
  </StrictMode>,
);

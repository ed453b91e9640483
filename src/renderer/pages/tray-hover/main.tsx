import { createRoot } from "react-dom/client";
import { TrayHoverPage } from "./TrayHoverPage.tsx";

const container = document.getElementById("app");
if (container) createRoot(container).render(<TrayHoverPage />);

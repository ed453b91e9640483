import { createToastManager } from "./createToastManager.tsx";
import { ToastMessage } from "./ToastMessage.tsx";
import { getToastContainer, removeToastContainerIfEmpty } from "./toastContainer.ts";

/** Shows a toast from anywhere, also outside a component: `toast.error("Switch company failed")`. */
export const toast = createToastManager(getToastContainer, removeToastContainerIfEmpty);

/** The toast that a page draws itself. It carries the methods of `toast` too. */
export const Toast = Object.assign(ToastMessage, toast);

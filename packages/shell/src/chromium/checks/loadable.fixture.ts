export { loadable as default } from "../../page.ts";

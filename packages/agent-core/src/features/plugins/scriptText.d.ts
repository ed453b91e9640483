/** A script's source, as the bundler hands it in. */
declare module "*.mjs?raw" {
  const source: string;
  export default source;
}

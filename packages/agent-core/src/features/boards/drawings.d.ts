/** A picture's source, as the bundler hands it in. */
declare module "*.svg?raw" {
  const source: string;
  export default source;
}

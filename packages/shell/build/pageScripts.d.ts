/** A file that runs inside a page, bundled to the text of one expression whose value is the file's default export. */
declare module "*.page.ts?script" {
  const expression: string;
  export default expression;
}

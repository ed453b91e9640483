/** A page's source as text. */
declare module "*.html?raw" {
  const text: string;
  export default text;
}

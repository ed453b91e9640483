/** The file that the path of an address names: "/C:/a%20b" is "C:/a b". Undefined when it names none. */
export function filePathOfUrl({ pathname }: URL): string | undefined {
  if (pathname.length <= 1) return undefined;
  // A page may write "100%.png" as it is; a percent sign that starts no escape stands for itself.
  const path = pathname.replace(/(%[0-9a-f]{2})+/gi, (escapes) =>
    Buffer.from(escapes.replaceAll("%", ""), "hex").toString(),
  );
  return /^\/[a-z]:\//i.test(path) ? path.slice(1) : path;
}

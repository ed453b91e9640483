export function galleryLanguage(): "en" | "zh-CN" {
  return new URLSearchParams(location.search).get("lang") === "zh-CN" ? "zh-CN" : "en";
}

/** A sample text in the page's language. Samples are no texts of the product, so they stay out of its catalogs. */
export function say(english: string, chinese: string): string {
  return galleryLanguage() === "en" ? english : chinese;
}

/** The name of the meta element that tells a page the origin of its previews. */
export const PREVIEW_ORIGIN_META = "preview-origin";

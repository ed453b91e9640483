const FNV_OFFSET_BASIS = 2166136261;
const FNV_PRIME = 16777619;

/** A short name by which a log line and its error report find each other. */
export function rendererErrorFingerprint({ name, message, stack = "" }: Error, extra = ""): string {
  const text = [name, message, stack, extra].join(":");
  let hash = FNV_OFFSET_BASIS;
  for (let index = 0; index < text.length; index++) hash = Math.imul(hash ^ text.charCodeAt(index), FNV_PRIME);
  return `renderer-${(hash >>> 0).toString(36)}`;
}

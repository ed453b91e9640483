import { type ComponentProps, type ReactNode, useState } from "react";

interface ImageWithFallbackProps extends Omit<ComponentProps<"img">, "src"> {
  src: string | null | undefined;
  /** Shown without an address, and for one that failed to load. */
  fallback?: ReactNode;
}

export function ImageWithFallback({ src, alt = "", fallback, ...props }: ImageWithFallbackProps) {
  const [failedAddress, setFailedAddress] = useState<string>();
  if (!src || src === failedAddress) return fallback;
  return <img src={src} alt={alt} draggable={false} onError={() => setFailedAddress(src)} {...props} />;
}

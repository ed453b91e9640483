/*
 * Announces an empty list as a status, with the kit's own text unless children are given.
 */
import type { ReactNode } from "react";
import { useKitTexts } from "../KitTextsProvider.tsx";

export function NoOptions({ children }: { children?: ReactNode }) {
  const texts = useKitTexts();
  return (
    <div role="status" className="px-2 py-4 text-center text-muted-foreground">
      {children ?? texts.noOptions}
    </div>
  );
}

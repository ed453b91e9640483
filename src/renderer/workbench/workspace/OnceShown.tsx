import { type PropsWithChildren, useState } from "react";

/**
 * Holds back what a page loads until its tab is first in front, and keeps it from then on. On the way back from the home page
 * all tabs are there at once, and the one on screen shouldn't wait for the others.
 */
export function OnceShown({ isActive, children }: PropsWithChildren<{ isActive: boolean }>) {
  const [wasShown, setWasShown] = useState(isActive);
  if (isActive && !wasShown) setWasShown(true);
  return (wasShown || isActive) && children;
}

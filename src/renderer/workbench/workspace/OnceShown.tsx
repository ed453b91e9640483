import type { PropsWithChildren } from "react";
import { useLastingState } from "../../shell/state/lastingState.tsx";

/**
 * Holds back what a page loads until its tab is first in front, and keeps it from then on. On the way back from the home page
 * all tabs are there at once, and the one on screen shouldn't wait for the others. By `name` this lasts through an agent restart.
 */
export function OnceShown({ name, isActive, children }: PropsWithChildren<{ name: string; isActive: boolean }>) {
  const [wasShown, setWasShown] = useLastingState(`was-shown:${name}`, isActive);
  if (isActive && !wasShown) setWasShown(true);
  return (wasShown || isActive) && children;
}

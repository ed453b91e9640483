/** How the installer tells the launcher which program to start. */
export const KERNEL_BINARY_PATH_VARIABLE = "KORVANE_KERNEL_BINARY_PATH";
export const KERNEL_AUTO_UPDATE_VARIABLE = "KORVANE_KERNEL_AUTO_UPDATE";

export type KernelEnvironment = Record<string, string | undefined>;

/** The flags that every kernel starts with, before those of the launch itself. */
export function defaultLaunchFlags(env: KernelEnvironment): string[] {
  const yearInSeconds = 365 * 24 * 3600;
  return [
    // The agent mostly works in a window that lies behind ours, where pages would be slowed down or not drawn at all.
    "--disable-background-timer-throttling",
    "--disable-backgrounding-occluded-windows",
    "--disable-renderer-backgrounding",
    // The address bar's suggestions as two web pages, loaded at each start: half of its work. Without them it draws its own.
    "--disable-features=WebUIOmniboxPopup,WebUIOmniboxAimPopup",
    // Under Wayland no program can bring this window forward, and behind another window its pages aren't drawn.
    ...(env.DISPLAY ? ["--ozone-platform=x11"] : []),
    ...(env[KERNEL_AUTO_UPDATE_VARIABLE] === "false" ? [`--check-for-update-interval=${yearInSeconds}`] : []),
  ];
}

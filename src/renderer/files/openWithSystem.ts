/** Opens a file in its application, or a folder in the file manager. Rejects with the system's reason. */
export async function openWithSystem(path: string): Promise<void> {
  const refusal = await window.desktopAPI.shell.openFile(path);
  if (refusal) throw Object.assign(new Error(refusal), { code: "FILE_OPEN_FAILED" });
}

import { spawn } from "node:child_process";
import { once } from "node:events";

/** With the system's tar, which on Windows unpacks zip archives too. */
export async function extractArchive(archive: string, targetDir: string): Promise<void> {
  const mode = archive.endsWith(".zip") ? "-xf" : "-xzf";
  const tar = spawn("tar", [mode, archive, "-C", targetDir], { stdio: "ignore", windowsHide: true });
  const [code] = await once(tar, "exit");
  if (code !== 0) throw new Error(`tar exited with code ${code}`);
}

import type { AgentHttpConfig } from "#shared/agent/agentStates.ts";

const INTERVAL_MS = 10_000;
const PATIENCE_MS = 10_000;
/** One may be lost to a computer that has slept. */
const SILENCES = 2;

export interface AgentPulseOptions {
  /** Null while there is no agent to ask. */
  getHttpConfig(): AgentHttpConfig | null;
  /** Again at each further silence. */
  onSilent(): void;
  /** Only after a silence. */
  onAnswering(): void;
}

/** Asks a running agent now and then whether it still answers. One that hangs would never tell, and never exit. */
export class AgentPulse {
  private timer: NodeJS.Timeout | undefined;
  private isStopped = false;
  private silences = 0;

  constructor(private readonly options: AgentPulseOptions) {
    this.askLater();
  }

  stop(): void {
    this.isStopped = true;
    clearTimeout(this.timer);
  }

  private askLater(delayMs = INTERVAL_MS): void {
    if (this.isStopped) return;
    this.timer = setTimeout(() => void this.ask(), delayMs);
    this.timer.unref();
  }

  private async ask(): Promise<void> {
    const { getHttpConfig, onSilent, onAnswering } = this.options;
    const asked = getHttpConfig();
    const isSilent = asked !== null && (await isSilentAt(asked));
    // Another process has nothing to do with what its predecessor did.
    const current = getHttpConfig();
    if (this.isStopped) return;
    if (isSilent && current?.port === asked?.port) {
      this.silences++;
      if (this.silences >= SILENCES) onSilent();
    } else {
      if (this.silences >= SILENCES && current) onAnswering();
      this.silences = 0;
    }
    this.askLater(this.silences === 1 ? 0 : INTERVAL_MS);
  }
}

/** Any answer will do, also a refused connection: then the process is about to exit. */
async function isSilentAt({ host, port, token }: AgentHttpConfig): Promise<boolean> {
  const patience = new AbortController();
  const timer = setTimeout(() => patience.abort(), PATIENCE_MS);
  const headers = { authorization: `Bearer ${token}` };
  await fetch(`http://${host}:${port}/health`, { headers, signal: patience.signal })
    .then((response) => response.text())
    .catch(() => {});
  clearTimeout(timer);
  return patience.signal.aborted;
}

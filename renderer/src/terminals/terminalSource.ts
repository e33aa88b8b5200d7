import { mainProcess } from '../data/mainProcess';

/** A terminal that lives in the main process. */
export interface TerminalSource {
  /** Where its output is pushed. */
  channel: `halvoran:shell:${string}` | `halvoran:pty:${string}`;
  /** What it printed so far. */
  readBacklog: () => Promise<string>;
  write: (data: string) => Promise<void>;
  resize: (cols: number, rows: number) => Promise<void>;
}

/** The person's own shell, in a tab of a session. */
export const shellOf = (terminalId: string): TerminalSource => ({
  channel: `halvoran:shell:${terminalId}`,
  readBacklog: () => mainProcess.shells.backlog.query({ terminalId }),
  write: (data) => mainProcess.shells.write.mutate({ terminalId, data }),
  resize: (cols, rows) => mainProcess.shells.resize.mutate({ terminalId, cols, rows }),
});

/** The terminal in which an agent runs. Chats of one session share a run, so theirs are called by panel. */
export const agentTerminalOf = (panelId: string): TerminalSource => ({
  channel: `halvoran:pty:${panelId}`,
  readBacklog: () => mainProcess.runs.getPtyBacklog.query({ runId: panelId }),
  write: (data) => mainProcess.runs.relayInput.mutate({ runId: panelId, data }),
  resize: (cols, rows) => mainProcess.runs.relayResize.mutate({ runId: panelId, cols, rows }),
});

/** Everything that the terminal prints, from its first line on, without a gap. Answers the way to stop. */
export function followTerminal(
  { channel, readBacklog }: TerminalSource,
  print: (text: string) => void,
): () => void {
  // What arrives before the backlog is in it.
  let hasBacklog = false;
  const stop = window.desktopBridge.on(channel, (text: string) => hasBacklog && print(text));
  readBacklog().then(
    (text) => {
      hasBacklog = true;
      print(text);
    },
    () => {
      hasBacklog = true; // it has printed nothing yet
    },
  );
  return () => stop?.();
}

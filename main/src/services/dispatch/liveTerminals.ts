import type { LaneManager } from './laneTable';

export interface TerminalIds {
  /** The run on which the panel's turns hang; chats of one session share it. */
  runId: string;
  panelId: string;
}

/** The ids under which a terminal is known: its run's and, when that is another, its panel's. */
export function terminalAddresses({ runId, panelId }: TerminalIds): string[] {
  return runId === panelId ? [runId] : [runId, panelId];
}

/**
 * The agent terminals that live now, and who owns them. A chat is called by the id of its session's run, while its
 * process goes by the id of the panel. The run's id leads to the terminal that was heard of last.
 */
export class LiveTerminals {
  readonly interactiveRunToPanel = new Map<string, string>();
  readonly interactivePanelToRun = new Map<string, string>();
  readonly livePtyOwners = new Map<string, LaneManager>();

  record(ids: TerminalIds, owner?: LaneManager): void {
    this.interactivePanelToRun.set(ids.panelId, ids.runId);
    for (const address of terminalAddresses(ids)) {
      this.interactiveRunToPanel.set(address, ids.panelId);
      if (owner) this.livePtyOwners.set(address, owner);
    }
  }

  evict(panelId: string): void {
    for (const address of [this.interactivePanelToRun.get(panelId), panelId]) {
      if (address === undefined) continue;
      this.interactiveRunToPanel.delete(address);
      this.livePtyOwners.delete(address);
    }
    this.interactivePanelToRun.delete(panelId);
  }

  /** The id itself where nothing is known: a workflow run is its own panel. */
  toLivePanelId(id: string): string {
    return this.interactiveRunToPanel.get(id) ?? id;
  }

  clear(): void {
    this.interactiveRunToPanel.clear();
    this.interactivePanelToRun.clear();
    this.livePtyOwners.clear();
  }
}

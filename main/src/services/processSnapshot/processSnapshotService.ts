import type { AgentProvider } from '../../../../shared/agents';
import type { ProcessOwner, ProcessType } from '../../../../shared/types/systemSnapshot';
import type { PsStatsRow } from '../../utils/processes/processTable';
import type { SpawnMarker } from '../../utils/processes/spawnMarkerReader';
import { listProcessStats } from '../../utils/processListing';
import type { CliProcessEntry, OwnedProcess } from '../panels/cli/cliContract';
import { isBrokerProcess } from '../reaping/codexBrokerReaper';
import type { OwnedShell } from '../terminals';
import type { MarkedRow } from './classify';

export interface SnapshotProcessRow extends PsStatsRow {
  processType: ProcessType;
  worktreePath: string | null;
  /** Whoever holds this very process. */
  owner: ProcessOwner | null;
}

/** A terminal on another machine, as the process that runs here for it. */
export interface OwnedHostShell {
  pid: number;
  hostId: string;
  terminalId: string;
}

export interface AgentManager {
  getAgentProvider(): AgentProvider;
  listOwnedProcesses(): OwnedProcess[];
  getProcess(spawnKey: string): CliProcessEntry | undefined;
}

export interface ProcessSnapshotServiceDeps {
  listProcesses?: () => Promise<PsStatsRow[]>;
  /** Asked anew at each snapshot, because some come later than this service. */
  agentManagers: () => readonly AgentManager[];
  /** Those of runs, with terminal tabs and scripts of projects. */
  listShells: () => readonly OwnedShell[];
  listHostShells?: () => readonly OwnedHostShell[];
}

/** What is known of a process by the handle that somebody holds on it. */
type Handle = Pick<SnapshotProcessRow, 'processType' | 'worktreePath' | 'owner'>;

/** The process table of this machine, joined with what the managers here have started. */
export class ProcessSnapshotService {
  constructor(private readonly deps: ProcessSnapshotServiceDeps) {}

  /** Lists the table once and starts nothing else. Rejects when that fails. */
  async snapshot(): Promise<SnapshotProcessRow[]> {
    const rows = await (this.deps.listProcesses ?? listProcessStats)();
    const handles = this.collectHandles();
    return rows.map((row) => ({ ...row, ...(handles.get(row.pid) ?? withoutHandle(row)) }));
  }

  /**
   * Adds for whom the row was started. Agents whose library starts them have no handle, only a marker of ours; the
   * agent itself is then the one that hangs on this process, and the rest is what it has started.
   */
  mark(
    row: SnapshotProcessRow,
    marker: SpawnMarker | null,
    selfInstanceId: string,
    selfPid: number,
  ): MarkedRow {
    const isOurs = marker?.instanceId === selfInstanceId;
    const agent = isOurs && marker.spawnKey && !row.owner ? this.findAgent(marker.spawnKey) : undefined;
    if (!agent) return { ...row, marker };
    return row.ppid === selfPid
      ? { ...row, ...agent, marker }
      : { ...row, marker, worktreePath: agent.worktreePath, startedBy: agent.owner };
  }

  private collectHandles(): Map<number, Handle> {
    const { agentManagers, listShells, listHostShells } = this.deps;
    // The last one of a pid counts.
    return new Map<number, Handle>([
      ...(listHostShells?.() ?? []).map(({ pid, hostId, terminalId }): [number, Handle] => [
        pid,
        {
          processType: 'shell-pty',
          worktreePath: null,
          owner: { kind: 'host-terminal', hostId, terminalId },
        },
      ]),
      ...listShells().map(({ pid, runId, terminalId, worktreePath }): [number, Handle] => [
        pid,
        { processType: 'shell-pty', worktreePath, owner: { kind: 'run-shell', runId, terminalId } },
      ]),
      ...agentManagers().flatMap((manager) =>
        manager
          .listOwnedProcesses()
          .map((agent): [number, Handle] => [agent.pid, agentHandle(agent.provider, agent)]),
      ),
    ]);
  }

  private findAgent(spawnKey: string) {
    for (const manager of this.deps.agentManagers()) {
      const entry = manager.getProcess(spawnKey);
      if (entry && !entry.exited) return agentHandle(manager.getAgentProvider(), entry);
    }
    return undefined;
  }
}

function agentHandle(
  provider: AgentProvider,
  { panelId, sessionId, worktreePath }: Pick<CliProcessEntry, 'panelId' | 'sessionId' | 'worktreePath'>,
) {
  const owner: ProcessOwner = { kind: 'cli', panelId, sessionId };
  return { processType: `${provider}-cli`, worktreePath, owner } as const;
}

function withoutHandle(row: PsStatsRow): Handle {
  return { processType: isBrokerProcess(row) ? 'codex-broker' : 'unknown', worktreePath: null, owner: null };
}

import type { ProcessOwner, SystemSnapshot } from '../../../../shared/types/systemSnapshot';
import { type KnownProcess, worktreeAround } from '../processes';

export interface ProcessGroup {
  key: string;
  /** Who has started them. "nobody" is not ours to end. */
  kind: 'session' | 'run' | 'terminal' | 'nobody';
  /** Of the session or run, as far as it has one. */
  id: string;
  processes: KnownProcess[];
}

export interface Running {
  groups: ProcessGroup[];
  /** What runs on by itself, and belongs to no session that is still there. */
  strays: KnownProcess[];
  /** How many processes each other instance has. */
  others: number[];
}

export interface Places {
  /** The sessions of the project that are not put away, with their worktrees. */
  sessions: readonly { id: string; worktreePath: string }[];
  runs: readonly { id: string; session_id: string | null }[];
}

/** The processes of one project, by whom they work for. */
export function groupProcesses(
  { processes, worktrees }: Pick<SystemSnapshot, 'processes' | 'worktrees'>,
  { sessions, runs }: Places,
): Running {
  const groups = new Map<string, ProcessGroup>();
  const add = (group: Omit<ProcessGroup, 'key' | 'processes'>, part: string, one: KnownProcess) => {
    const key = `${group.kind} ${part}`;
    const known = groups.get(key) ?? { ...group, key, processes: [] };
    known.processes.push(one);
    groups.set(key, known);
  };
  const strays: KnownProcess[] = [];
  const others = new Map<string, number>();

  for (const one of processes) {
    if (one.bucket === 'foreign') {
      const instance = one.foreignInstanceId ?? '';
      others.set(instance, (others.get(instance) ?? 0) + 1);
      continue;
    }
    if (one.bucket === 'orphan') continue;
    const around = worktreeAround(one.worktreePath, worktrees);
    if (one.bucket === 'owned') {
      const id = one.owner && ownerId(one.owner);
      const session = sessions.find((known) => known.id === id);
      const run = runs.find((known) => known.id === id);
      if (!one.owner || !id || !(session || run || around || one.owner.kind === 'host-terminal')) continue;
      if (one.owner.kind !== 'cli') add({ kind: 'terminal', id }, one.owner.terminalId, one);
      else if (run) add({ kind: 'run', id }, id, one);
      else add({ kind: 'session', id }, id, one);
    } else if (one.isStray) {
      const session = sessions.find(({ worktreePath }) => worktreePath === one.worktreePath);
      if (session) add({ kind: 'session', id: session.id }, session.id, one);
      else if (around) strays.push(one);
    } else if (around || one.worktreePath === null) {
      add({ kind: 'nobody', id: '' }, String(one.pid), one);
    }
  }
  return { groups: [...groups.values()], strays, others: [...others.values()] };
}

/** Terminals of a session go by its id, too. */
function ownerId(owner: ProcessOwner): string {
  if (owner.kind === 'cli') return owner.sessionId;
  return owner.kind === 'run-shell' ? owner.runId : owner.hostId;
}

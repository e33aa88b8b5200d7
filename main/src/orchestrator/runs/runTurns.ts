import type { AgentProvider } from '../../../../shared/agents';
import type { DatabaseLike } from '../../../../shared/types/seams';
import { withoutAbsent } from '../../../../shared/utils/withoutAbsent';
import { statement } from '../../database/statement';

/** One turn of an agent that did a step of a run. */
export interface RunTurn {
  stepId: string;
  /** In a lane. */
  taskId?: string;
  provider: AgentProvider;
  startedAt: string;
  /** Absent while it works, and for one that was cut off. */
  endedAt?: string;
  /** Its last words. */
  text: string;
}

interface Mark {
  type: string;
  createdAt: string;
  stepId: string;
  spawnKey: string;
  provider: AgentProvider | null;
  text: string | null;
}

// An agent says first how it was set up, and last what it came to.
const marksOfRun = statement<[runId: string], Mark>(`
  SELECT event_type AS type, created_at AS createdAt,
    json_extract(payload_json, '$.halvoran_step_id') AS stepId,
    json_extract(payload_json, '$.halvoran_spawn_key') AS spawnKey,
    json_extract(payload_json, '$.provider') AS provider,
    json_extract(payload_json, '$.result') AS text
  FROM raw_events
  WHERE run_id = ? AND event_type IN ('system', 'result', 'agent_system', 'agent_result')
    AND json_extract(payload_json, '$.halvoran_step_id') IS NOT NULL
    AND (event_type <> 'system' OR json_extract(payload_json, '$.subtype') = 'init')
  ORDER BY id`);

/** In the order in which they began; those of one task alone when it is given. */
export function selectRunTurns(db: DatabaseLike, runId: string, taskId?: string): RunTurn[] {
  const turns: RunTurn[] = [];
  /** The latest of each agent's place in the run. */
  const latest = new Map<string, RunTurn>();
  for (const { type, createdAt, stepId, spawnKey, provider, text } of marksOfRun(db).all(runId)) {
    const known = latest.get(spawnKey);
    if (type === 'result' || type === 'agent_result') {
      // One that waited for its background tasks has several results, and the last one counts.
      // An agent that could not even begin says only that, and its place may have been another step's before.
      if (known?.stepId === stepId) Object.assign(known, { endedAt: createdAt, text: text ?? known.text });
      continue;
    }
    const ofTask = spawnKey.startsWith(`${runId}:`) ? spawnKey.slice(runId.length + 1) : undefined;
    const turn = withoutAbsent<RunTurn>({
      stepId,
      taskId: ofTask,
      provider: provider ?? 'claude',
      startedAt: createdAt,
      text: '',
    });
    latest.set(spawnKey, turn);
    turns.push(turn);
  }
  return taskId ? turns.filter((turn) => turn.taskId === taskId) : turns;
}

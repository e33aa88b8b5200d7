/*
 * Holds the CHECK constraints of the database against the lists in the shared TypeScript code, so
 * that a value added on one side alone is noticed. The test stores one row in each table concerned
 * and then tries to write each known value into each listed column. What the database accepts must
 * equal the storable list, order included.
 */
import { expect, test } from 'vitest';
import { AGENT_PROVIDERS } from '../../../shared/agents/providers';
import { AGENT_RUNTIMES, WORKFLOW_RUN_STORABLE_RUNTIMES } from '../../../shared/agents/runtimes';
import { ARTIFACT_TYPES } from '../../../shared/types/artifacts';
import { insertRow, migratedDatabase } from '../../../test/builders';

const SESSION_RUNTIMES = AGENT_RUNTIMES.filter((runtime) => runtime !== 'codex-exec'); // no lane serves it

/**
 * `known` is what gets tried and `storable` what must be accepted. Where the two differ, as for
 * runtimes, the values missing from the second list have to be refused.
 */
const COLUMNS: [table: string, column: string, known: readonly string[], storable: readonly string[]][] = [
  ['sessions', 'agent_provider', AGENT_PROVIDERS, AGENT_PROVIDERS],
  ['sessions', 'agent_runtime', AGENT_RUNTIMES, SESSION_RUNTIMES],
  ['workflow_runs', 'agent_provider', AGENT_PROVIDERS, AGENT_PROVIDERS],
  ['workflow_runs', 'agent_runtime', AGENT_RUNTIMES, WORKFLOW_RUN_STORABLE_RUNTIMES],
  ['workflow_variants', 'agent_provider', AGENT_PROVIDERS, AGENT_PROVIDERS],
  ['workflow_variants', 'agent_runtime', AGENT_RUNTIMES, WORKFLOW_RUN_STORABLE_RUNTIMES],
  ['agent_invocations', 'agent_provider', AGENT_PROVIDERS, AGENT_PROVIDERS],
  ['agent_invocations', 'agent_runtime', AGENT_RUNTIMES, SESSION_RUNTIMES],
  ['artifacts', 'atype', ARTIFACT_TYPES, ARTIFACT_TYPES],
];

test('the database takes exactly the providers, runtimes and types that the application may store', () => {
  const db = migratedDatabase();
  const place = { initial_prompt: '', worktree_name: 'w', worktree_path: '/w' };
  // Each table needs exactly one row before the loop, parents first. An update of an empty table
  // changes nothing, and every value would look refused.
  insertRow(db, 'sessions', { id: 'session', name: 'session', ...place });
  insertRow(db, 'workflows', { id: 'flow', name: 'sprint' });
  insertRow(db, 'workflow_variants', { id: 'variant', workflow_id: 'flow', label: 'B' });
  insertRow(db, 'workflow_runs', { id: 'run', workflow_id: 'flow', project_id: 1 });
  insertRow(db, 'artifacts', { id: 'artifact', run_id: 'run', atype: 'generic', label: 'Notes' });
  const turn = { agent_invocation_id: 'turn', agent_provider: 'claude', agent_runtime: 'claude-sdk' };
  insertRow(db, 'agent_invocations', { run_id: 'run', ...turn });

  for (const [table, column, known, storable] of COLUMNS) {
    // OR IGNORE skips a row that would break a constraint, so a refused value shows as 0 changes
    // instead of an exception. SQLite counts a row as changed even if it already held the value.
    const store = db.prepare(`UPDATE OR IGNORE ${table} SET ${column} = ?`);
    // 'nonsense' exposes a column without any constraint, since it would then turn up in `taken`.
    const taken = [...known, 'nonsense'].filter((value) => store.run(value).changes === 1);
    expect(taken, `${table}.${column}`).toEqual(storable);
  }
});

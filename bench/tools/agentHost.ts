/** What a structured lane needs around it when it is measured: a database, a run for each chat, a tool server. */
import { execFileSync } from 'node:child_process';
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { DatabaseService } from '../../main/src/database/database';
import type { ConfigManager } from '../../main/src/services/configManager';
import type { TurnLaneManager } from '../../main/src/services/panels/cli/turnLaneManager';
import { setHalvoranDirectory } from '../../main/src/utils/halvoranDirectory';

/**
 * Asks for no more of a lane than the two setters that `equip` calls.
 */
type Lane = Pick<TurnLaneManager<never, never>, 'setHalvoranMcpRuntimeConfig' | 'setQuestionRouterProvider'>;

/** With one tool, since some agents wait until they see it. */
const TOOL_SERVER = `require('node:readline').createInterface({ input: process.stdin }).on('line', (line) => {
  const { id, method, params } = JSON.parse(line);
  if (id === undefined) return;
  const { protocolVersion } = params ?? {};
  const serverInfo = { name: 'bench', version: '1' };
  const tools = [{ name: 'halvoran_get_run', description: 'Reads', inputSchema: { type: 'object', properties: {} } }];
  const result = method === 'initialize' ? { protocolVersion, capabilities: { tools: {} }, serverInfo } : { tools };
  process.stdout.write(JSON.stringify({ jsonrpc: '2.0', id, result }) + '\\n');
});`;

/**
 * Keeps everything in one temporary folder, which is at once the git repository, the project's
 * path and the home of the database, so that `close` can remove it in one go. The caller has to
 * call `close` itself, also when its measurement fails.
 */
export function agentHost() {
  const folder = mkdtempSync(join(tmpdir(), 'halvoran-bench-'));
  setHalvoranDirectory(join(folder, 'data'));
  execFileSync('git', ['init', '--quiet', folder]);
  const service = new DatabaseService(join(folder, 'lane.db'));
  service.initialize();
  const db = service.getDb();
  const project = service.createProject('Bench', folder).id;
  // Each run that `addRun` inserts names this workflow, so it is written once, before the host is
  // handed out.
  db.prepare(`INSERT INTO workflows (id, name) VALUES ('bench', 'bench')`).run();
  const quiet = () => {};
  return {
    folder,
    db,
    logger: { info: quiet, warn: console.warn, error: console.error, debug: quiet },
    sessions: {
      // These lookups find nothing, so a lane that asks gets no stored session, project or earlier
      // conversation to go on from.
      getDbSession: () => undefined,
      getProjectById: () => undefined,
      getPanelClaudeSessionId: () => undefined,
    },
    config: {
      getSystemPromptAppend: quiet,
      getDefaultAgentPermissionMode: () => 'default',
    } as unknown as ConfigManager,
    equip(lane: Lane): void {
      // The ending `.cjs` makes Node read the script as CommonJS, which its `require` needs,
      // whatever package settings lie around the folder.
      const script = join(folder, 'toolServer.cjs');
      writeFileSync(script, TOOL_SERVER);
      lane.setHalvoranMcpRuntimeConfig({
        orchSocketPath: join(folder, 'no.sock'),
        bridgeScriptPath: script,
        nodeExecutablePath: process.execPath,
      });
      // A question is rejected at once through `nobody`, so a turn that asks one does not sit
      // waiting for an answer while it is being timed.
      lane.setQuestionRouterProvider(() => ({ requestQuestion: nobody, clearPendingForSource: quiet }));
    },
    // Hands the id back, so that the call can stand where a run's id is wanted.
    addRun(id: string): string {
      const insert = `INSERT INTO workflow_runs (id, workflow_id, project_id, status) VALUES (?, 'bench', ?, 'running')`;
      db.prepare(insert).run(id, project);
      return id;
    },
    /** By the agent's own name. */
    conversationOf(runId: string): string | undefined {
      // The newest invocation comes first and `get` takes just that row. If its id is still null
      // the answer is undefined, even when an older invocation of the run has one.
      const stored =
        'SELECT external_session_id AS id FROM agent_invocations WHERE run_id = ? ORDER BY rowid DESC';
      return (db.prepare(stored).get(runId) as { id: string | null } | undefined)?.id ?? undefined;
    },
    close(): void {
      // The database lets go of its file before the folder is deleted; the retries help where a
      // file is still held for a moment.
      service.close();
      rmSync(folder, { recursive: true, force: true, maxRetries: 3 });
    },
  };
}

export const nobody = () => Promise.reject(new Error('Nobody is asked here'));

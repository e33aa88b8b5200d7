/** What a warm process of Claude saves, how many of them rest, what a long stream leaves behind, and how soon it ends. */
import { execFileSync } from 'node:child_process';
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { DatabaseService } from '../main/src/database/database';
import { cancelRunHandler } from '../main/src/orchestrator/runControl/cancelRunHandler';
import { RunQueueRegistry } from '../main/src/orchestrator/runQueueRegistry';
import { transitionToCanceled } from '../main/src/orchestrator/runs/transitions';
import type { ConfigManager } from '../main/src/services/configManager';
import { ClaudeCodeManager } from '../main/src/services/panels/claude/claudeCodeManager';
import type { SdkQuery } from '../main/src/services/panels/claude/sdkQuery';
import { setHalvoranDirectory } from '../main/src/utils/halvoranDirectory';
import { installedClaude, startModel } from './tools/claude';
import { median, report, time } from './tools/measure';

/**
 * Sets up a throwaway git repository with its own data directory, database and local model, then
 * runs three measurements one after the other. Each builds its own manager with lane, adds rows
 * for its runs and sends prompts through turn, while database, project and folder are shared. The
 * timings come from log lines, events and abort signals of the manager, and the results go to
 * report. The setup has to be complete before the first measurement, because lane and addRun read
 * these values when they are called.
 */
const folder = mkdtempSync(join(tmpdir(), 'halvoran-bench-'));
setHalvoranDirectory(join(folder, 'data'));
execFileSync('git', ['init', '--quiet', folder]);
const model = await startModel(folder);
const service = new DatabaseService(join(folder, 'lane.db'));
service.initialize();
const db = service.getDb();
const project = service.createProject('Bench', folder).id;
// Each row that addRun writes names this workflow.
db.prepare(`INSERT INTO workflows (id, name) VALUES ('bench', 'bench')`).run();
try {
  await measureTurns();
  await measureStream();
  await measureCancel();
} finally {
  // The database is closed before its folder is removed.
  service.close();
  model.stop();
  rmSync(folder, { recursive: true, force: true, maxRetries: 3 });
}
// Ends the program even if a timer, socket or child process would still keep it alive.
process.exit();

async function measureTurns(): Promise<void> {
  const firstEvents: Record<string, number[]> = { cold: [], warm: [] };
  const conversations = new Map<string, string>();
  const manager = lane((line) => {
    // A line with "path=warm submitToFirstEvent=120" adds 120 to the warm list. Other lines give
    // no match, so path stays undefined and nothing is recorded.
    const [, path, ms] = /path=(\w+) submitToFirstEvent=(\d+)/.exec(line) ?? [];
    if (path) firstEvents[path]?.push(Number(ms));
  });
  manager.on('output', ({ panelId, data }) => {
    const { subtype, session_id } = data as { subtype?: string; session_id?: string };
    // The panel id is the run id, since turn passes the same value for both. The second turn of a
    // conversation looks up its session under that key.
    if (subtype === 'init' && session_id) conversations.set(panelId, session_id);
  });
  for (let conversation = 0; conversation < 20; conversation++) {
    const runId = addRun(`turns ${conversation}`);
    await turn(manager, runId);
    // Resumes the conversation of the turn before, whose init event has to have arrived by now.
    await turn(manager, runId, { resumeSessionId: conversations.get(runId) });
  }
  const { cold = [], warm = [] } = firstEvents;
  report('first event of a warm turn, against a cold one', median(warm), median(cold), 0.2);
  // Gives processes a second to end before they are counted.
  await new Promise((settled) => setTimeout(settled, 1_000));
  // Asks for the names of direct children alone, without a header. The ps process is a child too,
  // but the filter on the name drops it, along with the empty string after the last newline.
  const children = execFileSync('ps', ['-o', 'comm=', '--ppid', String(process.pid)], { encoding: 'utf8' });
  const resting = children.split('\n').filter((name) => name.includes('claude')).length;
  report('processes that rest after 20 conversations, against those allowed', resting, 2, 1, '');
  // Comes after the count and clears the resting processes away before the next measurement.
  await manager.killAllProcesses();
}

/** Ten thousand pieces of an answer, from an agent that only has to say them. */
async function measureStream(): Promise<void> {
  // Takes the place of the real query function. It answers one prompt after another from the same
  // generator, which lives as long as the prompts keep coming.
  const query = ({ prompt }: { prompt: AsyncIterable<{ uuid: string }> }) =>
    (async function* () {
      for await (const { uuid } of prompt) {
        // One object serves all pieces of a turn, so the agent itself allocates little. A turn
        // streams 10,000 times 200, or two million, characters.
        const delta = { type: 'text_delta', text: 'x'.repeat(200) };
        for (let piece = 0; piece < 10_000; piece++) {
          yield { type: 'stream_event', event: { type: 'content_block_delta', index: 0, delta } };
        }
        // Closes the turn and names the message it answers by the uuid that came with the prompt.
        yield {
          type: 'result',
          subtype: 'success',
          is_error: false,
          result: 'x',
          user_message_uuids: [uuid],
        };
      }
    })();
  const manager = lane(() => {}, query as unknown as SdkQuery);
  const runId = addRun('stream');
  // Runs a turn and then reads the heap. The gc function exists only when Node runs with
  // --expose-gc; without it the number also includes garbage not yet collected.
  const heap = async () => {
    await turn(manager, runId);
    gc?.();
    return process.memoryUsage().heapUsed;
  };
  await heap(); // the first turn also compiles the code
  const before = await heap();
  for (let round = 0; round < 5; round++) await turn(manager, runId);
  report('memory after 50,000 pieces more, against before', await heap(), before, 1.05, 'bytes');
  const { rows } = db.prepare('SELECT COUNT(*) AS rows FROM raw_events WHERE run_id = ?').get(runId) as {
    rows: number;
  };
  // The eight turns are two calls of heap, five rounds and a last call of heap. Two rows for each
  // make 16, however many pieces were streamed.
  report('rows stored of eight turns, against the two of each', rows, 16, 1, '');
  await manager.killAllProcesses();
}

/** A run that is canceled in the middle of a turn. */
async function measureCancel(): Promise<void> {
  // This model says one thing and then waits on a promise that does not settle, so the turn is
  // still under way when the cancel comes.
  const thinking = await startModel(folder, async function* () {
    yield 'Let me think.';
    await new Promise(() => {});
  });
  const manager = lane(() => {});
  // Replaces the environment that lane has set, so that this manager talks to the waiting model.
  manager.getSystemEnvironment = async () => thinking.env;
  let ended = 0;
  const runQueues = new RunQueueRegistry();
  // The cancel handler gets the same database and queues that the turns run in. Its stopLiveRun
  // notes the moment at which killProcess has finished, from which the write is timed.
  const deps = {
    ...{ db, runQueues },
    async stopLiveRun(runId: string) {
      await manager.killProcess(runId); // with whatever it has started
      ended = performance.now();
    },
    clearPendingApprovalsForRun: () => {},
    clearPendingQuestionsForRun: () => {},
  };
  const reached: number[] = [];
  const written: number[] = [];
  const bare: number[] = [];
  for (let round = 0; round < 10; round++) {
    const runId = addRun(`canceled ${round}`);
    // Listens before the turn is queued, so the first piece cannot be missed. The check of the
    // panel id is needed because one manager serves all ten rounds.
    const speaking = new Promise<void>((begun) => {
      manager.on('output', ({ panelId, data }) => {
        if (panelId === runId && (data as { type?: string }).type === 'stream_event') begun();
      });
    });
    const other = addRun(`bare ${round}`);
    // Not awaited, since the turn ends through the cancel further down.
    void runQueues.getOrCreate(runId).add(() => turn(manager, runId));
    await speaking;
    bare.push(time(() => transitionToCanceled(db, { runId: other }))); // after the same wait as the real one
    // Fetched while the turn is streaming, so the listener is in place before the abort. A
    // listener added after it would not be called.
    const { signal } = manager.sdkRuns.get(runId)!.abortController;
    const asked = performance.now();
    signal.addEventListener('abort', () => reached.push(performance.now() - asked));
    await cancelRunHandler(runId, deps);
    // Relies on the handler awaiting stopLiveRun in this round, which sets ended anew.
    written.push(performance.now() - ended);
  }
  thinking.stop();
  report('from a cancel to the signal for the agent, against what is allowed', median(reached), 100, 1);
  report(
    'from the end of all its processes to "canceled", against the bare write',
    median(written),
    median(bare),
    20,
  );
}

/**
 * Builds a manager on stubs: the session lookups find nothing, info lines go to onLog, and
 * warnings and errors reach the console. With a query the manager is handed that function to load;
 * without one it gets no collaborators.
 */
function lane(onLog: (line: string) => void, query?: SdkQuery): ClaudeCodeManager {
  const quiet = () => {};
  const logger = { info: onLog, warn: console.warn, error: console.error, debug: quiet };
  const sessions = {
    getDbSession: () => undefined,
    getProjectById: () => undefined,
    getPanelClaudeSessionId: () => undefined,
  };
  const config = {
    getConfig: () => ({ claudeExecutablePath: installedClaude() }),
    getSystemPromptAppend: quiet,
    getDefaultAgentPermissionMode: () => 'default',
  } as unknown as ConfigManager;
  const collaborators = query ? { loadQuery: async () => query } : {};
  const manager = new ClaudeCodeManager(sessions, logger, config, db, collaborators);
  manager.getSystemEnvironment = async () => model.env;
  return manager;
}

/**
 * Sends one prompt with the run id as panel and session. Callers treat the returned promise as the
 * end of the turn. Fields in more come last and would win over the ones before.
 */
function turn(manager: ClaudeCodeManager, runId: string, more: { resumeSessionId?: string } = {}) {
  return manager.spawnCliProcess({
    panelId: runId,
    sessionId: runId,
    worktreePath: folder,
    prompt: 'go',
    ...more,
  });
}

/**
 * Inserts the run as already running, so that a turn or a cancel finds it in progress, and hands
 * the id back for use as panel id.
 */
function addRun(id: string): string {
  const insert = `INSERT INTO workflow_runs (id, workflow_id, project_id, status) VALUES (?, 'bench', ?, 'running')`;
  db.prepare(insert).run(id, project);
  return id;
}

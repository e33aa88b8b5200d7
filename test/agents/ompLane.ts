/*
 * Runs chat turns of the real OMP or pi on the host that claudeHost sets up. The two public
 * functions differ in the manager they create, its gate script and the environment; laneOf does
 * the rest for both. Unlike the Codex lane, which listens for the conversation's id, this one
 * reads it back from the database before each turn.
 */
import { join } from 'node:path';
import { onTestFinished } from 'vitest';
import { QuestionRouter } from '../../main/src/orchestrator/questionRouter';
import type {
  AbstractCliManager,
  CliSpawnOptions,
  CliSpawnOutcome,
} from '../../main/src/services/panels/cli/AbstractCliManager';
import type { OmpSdkManagerLike } from '../../main/src/services/panels/laneSeams';
import { OmpSdkManager, type OmpSdkOptions } from '../../main/src/services/panels/omp/ompSdkManager';
import { PiSdkManager } from '../../main/src/services/panels/pi';
import { builtProgram } from '../build';
import { gitProject, temporaryFolder } from '../builders';
import { agentSocket } from '../builders/agentSocket';
import type { Scenario } from '../model/scriptedModel';
import { type ClaudeHost, type ClaudeLane, claudeHost, recordedEvents } from './claudeLane';
import { ompEnvironment, ompExecutable, piEnvironment, piExecutable } from './index';

/**
 * The type parameter keeps the concrete manager, so tests can reach what only OMP's or pi's has.
 */
export interface OmpLane<Manager> extends ClaudeHost {
  manager: Manager;
  events: ClaudeLane['events'];
  /** A turn in the session's chat. Goes on with the conversation of the last one unless told otherwise. */
  chat(prompt: string, more?: Partial<CliSpawnOptions>): Promise<CliSpawnOutcome | void>;
}

/** The OMP lane with the real agent, whose model plays the scenario. */
export async function ompLane(
  scenario: Scenario,
  options: OmpSdkOptions = {},
): Promise<OmpLane<OmpSdkManager>> {
  // Awaited here because resolveGateExtensionPath has to answer with a plain path, not a promise.
  const gate = join(await builtProgram(), 'main/services/panels/omp/gate/ompGateExtension.mjs');
  return laneOf(
    scenario,
    ({ sessions, logger, configManager, db }) =>
      new OmpSdkManager(sessions, logger, configManager, db, {
        // Answers with the test's own executable and a fixed version, in place of a search. The
        // options are spread afterwards, so a test can give another answer, such as an agent that
        // is not available.
        detect: async () => ({ available: true, path: ompExecutable(), version: '17.3.5' }),
        resolveGateExtensionPath: () => gate,
        ...options,
      }),
    ompEnvironment,
  );
}

/** The same with pi. */
export async function piLane(scenario: Scenario): Promise<OmpLane<PiSdkManager>> {
  const gate = join(await builtProgram(), 'main/services/panels/pi/piGate.mjs');
  return laneOf(
    scenario,
    ({ sessions, logger, configManager, db }) =>
      new PiSdkManager(sessions, logger, configManager, db, {
        // Fixed as for OMP, but piLane takes no options that could replace it.
        detect: async () => ({ available: true, path: piExecutable(), version: '0.84.2' }),
        resolveGatePath: () => gate,
      }),
    piEnvironment,
  );
}

/**
 * Needs a manager that is both a CLI manager, for spawning and events, and OMP-like, for the
 * setters used below.
 */
async function laneOf<Manager extends AbstractCliManager & OmpSdkManagerLike>(
  scenario: Scenario,
  create: (host: ClaudeHost) => Manager,
  environment: typeof ompEnvironment,
): Promise<OmpLane<Manager>> {
  const host = await claudeHost(scenario, (await gitProject()).path);
  const { model, db, session, chatRunId } = host;
  const home = temporaryFolder();
  const { server } = await agentSocket(db);
  const manager = create(host);
  onTestFinished(() => manager.killAllProcesses());
  // The environment is built each time it is asked for. For pi this also writes models.json into
  // the home again, with the same content, so the file is there before the agent gets its
  // environment.
  manager.getSystemEnvironment = async () => environment(model.url, home);
  manager.setHalvoranMcpRuntimeConfig({
    orchSocketPath: server.endpoint,
    bridgeScriptPath: join(await builtProgram(), 'main/orchestrator/mcpServer/bridge/agentToolServer.cjs'),
    nodeExecutablePath: process.execPath,
  });
  manager.setQuestionRouterProvider(() => QuestionRouter.getInstance());
  // pluck makes get() return the bare column instead of a row. The query takes the newest
  // invocation in the whole database, whichever run it belongs to.
  const lastConversation = db
    .prepare('SELECT external_session_id FROM agent_invocations ORDER BY rowid DESC LIMIT 1')
    .pluck();
  return {
    ...host,
    manager,
    events: recordedEvents(manager),
    // The id is looked up at every call. No row gives undefined and a row without an id gives
    // null; both become undefined, so nothing is resumed. An explicit resumeSessionId in `more`
    // wins, even when it is undefined.
    chat: (prompt, more) =>
      manager.spawnCliProcess({
        panelId: 'panel',
        sessionId: session.id,
        runId: chatRunId,
        worktreePath: session.worktree_path,
        prompt,
        model: 'anthropic/claude-haiku-4-5',
        resumeSessionId: (lastConversation.get() as string | null) ?? undefined,
        ...more,
      }),
  };
}

import { join } from 'node:path';
import { onTestFinished } from 'vitest';
import { QuestionRouter } from '../../main/src/orchestrator/questionRouter';
import type { CliSpawnOptions, CliSpawnOutcome } from '../../main/src/services/panels/cli/AbstractCliManager';
import { OmpSdkManager, type OmpSdkOptions } from '../../main/src/services/panels/omp/ompSdkManager';
import { builtProgram } from '../build';
import { gitProject, temporaryFolder } from '../builders';
import { agentSocket } from '../builders/agentSocket';
import type { Scenario } from '../model/scriptedModel';
import { type ClaudeHost, type ClaudeLane, claudeHost, recordedEvents } from './claudeLane';
import { ompEnvironment, ompExecutable } from './index';

export interface OmpLane extends ClaudeHost {
  manager: OmpSdkManager;
  events: ClaudeLane['events'];
  home: string;
  /** A turn in the session's chat. Goes on with the conversation of the last one unless told otherwise. */
  chat(prompt: string, more?: Partial<CliSpawnOptions>): Promise<CliSpawnOutcome | void>;
}

/** The OMP lane with the real agent, whose model plays the scenario. */
export async function ompLane(scenario: Scenario, options: OmpSdkOptions = {}): Promise<OmpLane> {
  const host = await claudeHost(scenario, (await gitProject()).path);
  const { model, db, logger, session, sessions, configManager, chatRunId } = host;
  const home = temporaryFolder();
  const { server } = await agentSocket(db);
  const built = join(await builtProgram(), 'main');
  const manager = new OmpSdkManager(sessions, logger, configManager, db, {
    detect: async () => ({ available: true, path: ompExecutable(), version: '17.3.5' }),
    resolveGateExtensionPath: () => join(built, 'services/panels/omp/gate/ompGateExtension.mjs'),
    ...options,
  });
  onTestFinished(() => manager.killAllProcesses());
  manager.getSystemEnvironment = async () => ompEnvironment(model.url, home);
  manager.setHalvoranMcpRuntimeConfig({
    orchSocketPath: server.endpoint,
    bridgeScriptPath: join(built, 'orchestrator/mcpServer/bridge/agentToolServer.cjs'),
    nodeExecutablePath: process.execPath,
  });
  manager.setQuestionRouterProvider(() => QuestionRouter.getInstance());
  const events = recordedEvents(manager);
  const lastConversation = db
    .prepare('SELECT external_session_id FROM agent_invocations ORDER BY rowid DESC LIMIT 1')
    .pluck();
  return {
    ...host,
    manager,
    events,
    home,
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

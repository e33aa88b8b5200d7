/*
 * Runs turns of the real Codex through its SDK manager, on the host that claudeHost sets up. The
 * sign-in, the tool socket and the routers are all in place before the lane is returned, since a
 * turn may need any of them. Output events feed both the conversation that the next turn resumes
 * and the list that said() reads from.
 */
import { join } from 'node:path';
import { onTestFinished } from 'vitest';
import { ApprovalRouter } from '../../main/src/orchestrator/approvalRouter';
import { QuestionRouter } from '../../main/src/orchestrator/questionRouter';
import type { CliSpawnOptions, CliSpawnOutcome } from '../../main/src/services/panels/cli/AbstractCliManager';
import { CodexSdkManager } from '../../main/src/services/panels/codex/codexSdkManager';
import { builtProgram } from '../build';
import { gitProject, temporaryFolder } from '../builders';
import { agentSocket } from '../builders/agentSocket';
import type { Scenario } from '../model/scriptedModel';
import { type ClaudeHost, type ClaudeLane, claudeHost, recordedEvents } from './claudeLane';
import { agentEnvironment, installedCodex, signInToCodex } from './index';

export interface CodexLane extends ClaudeHost {
  manager: CodexSdkManager;
  events: ClaudeLane['events'];
  home: string;
  /** A turn in the session's chat. Goes on with the conversation of the last one unless told otherwise. */
  chat(prompt: string, more?: Partial<CliSpawnOptions>): Promise<CliSpawnOutcome | void>;
  /** What the agent has put out since it was last asked, its words while they are written left aside. */
  said(): Record<string, any>[];
}

/** The Codex lane with the real agent, whose model plays the scenario and somebody is signed in to. */
export async function codexLane(scenario: Scenario): Promise<CodexLane> {
  const host = await claudeHost(scenario, (await gitProject()).path);
  const { model, db, logger, session, sessions, configManager, chatRunId } = host;
  const home = temporaryFolder();
  // Writes into the .codex folder of this home, which agentEnvironment names as CODEX_HOME; both
  // have to be given the same home.
  signInToCodex(model.url, home);
  // The socket works on the host's own database, so what agents do through their tools can be seen
  // there.
  const { server } = await agentSocket(db);
  const manager = new CodexSdkManager(sessions, logger, configManager, db, {
    resolveExecutable: installedCodex,
  });
  onTestFinished(() => manager.killAllProcesses());
  manager.getSystemEnvironment = async () => agentEnvironment(model.url, home);
  manager.setHalvoranMcpRuntimeConfig({
    orchSocketPath: server.endpoint,
    bridgeScriptPath: join(await builtProgram(), 'main/orchestrator/mcpServer/bridge/agentToolServer.cjs'),
    nodeExecutablePath: process.execPath,
  });
  // A function, not the router itself: the instance is looked up when the manager asks for it.
  manager.setApprovalRouterProvider(() => ApprovalRouter.getInstance());
  manager.setQuestionRouterProvider(() => QuestionRouter.getInstance());
  const events = recordedEvents(manager);
  let heard = 0;
  let conversation: string | undefined;
  // Remembers the latest conversation. It is undefined before the first init, so the first turn
  // resumes nothing; passing resumeSessionId as undefined in `more` starts afresh later on.
  manager.on('output', ({ data }) => {
    const { subtype, session_id } = data as { subtype?: string; session_id?: string };
    if (subtype === 'init') conversation = session_id;
  });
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
        agentPermissionMode: 'acceptEdits',
        resumeSessionId: conversation,
        ...more,
      }),
    said() {
      const outputs = (events.output ?? []).slice(heard).map(({ data }) => data as Record<string, any>);
      // Counts the outputs before the filter. With 5 outputs, of which 3 are stream events, 2 are
      // returned and the next call starts at the sixth; counting only the 2 would return some of
      // them again.
      heard += outputs.length;
      return outputs.filter(({ type }) => type !== 'stream_event');
    },
  };
}

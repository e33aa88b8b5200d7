/*
 * Sets up a session in a migrated database, with a scripted model behind it, and runs a Claude
 * Code manager on top. claudeHost makes the ground that does not depend on the agent, and the
 * Codex and OMP lanes build on it too; claudeLane adds the manager, its recorded events and the
 * ways to start a turn. The host's objects are shared, not copied: a test that changes the config,
 * or a manager that writes to the database, is seen by everything else that holds them.
 */
import { randomUUID } from 'node:crypto';
import type Database from 'better-sqlite3';
import { onTestFinished } from 'vitest';
import { getProject, type Project } from '../../main/src/database/repositories/projects';
import { type DbSession, getSession } from '../../main/src/database/repositories/sessions';
import { ApprovalRouter } from '../../main/src/orchestrator/approvalRouter';
import { QuestionRouter } from '../../main/src/orchestrator/questionRouter';
import { ReviewItemRouter } from '../../main/src/orchestrator/reviewItemRouter';
import type { ConfigManager } from '../../main/src/services/configManager';
import type { ClaudeSessionRegistry } from '../../main/src/services/panels/claude/agentSettings';
import { ClaudeCodeManager } from '../../main/src/services/panels/claude/claudeCodeManager';
import type { ClaudeCollaborators } from '../../main/src/services/panels/claude/claudeCollaborators';
import type { ClaudeSpawnOptions } from '../../main/src/services/panels/claude/sdkRun';
import type {
  AbstractCliManager,
  CliManagerEvents,
} from '../../main/src/services/panels/cli/AbstractCliManager';
import type { AppConfig } from '../../shared/types/config';
import type { PermissionMode } from '../../shared/types/permissionMode';
import { QUICK_WORKFLOW_NAME } from '../../shared/types/workflows';
import {
  insertRow,
  migratedDatabase,
  projectWithSession,
  type RecordingLogger,
  recordingLogger,
  temporaryFolder,
} from '../builders';
import { type Scenario, type ScriptedModel, scriptedModel } from '../model/scriptedModel';
import { agentEnvironment, claudeExecutable } from './index';

/**
 * The two added settings reach a manager through getters of their own on the config manager,
 * beside getConfig.
 */
export interface ClaudeLaneSettings extends Partial<AppConfig> {
  systemPromptAppend?: string;
  defaultAgentPermissionMode?: PermissionMode;
}

/** A session that agents of Claude Code work in, and the model that plays the scenario. */
export interface ClaudeHost {
  model: ScriptedModel;
  db: Database.Database;
  logger: RecordingLogger;
  project: Project;
  session: DbSession;
  /** The run on which the session's chat hangs. */
  chatRunId: string;
  /** May be changed at any time. */
  config: ClaudeLaneSettings;
  configManager: ConfigManager;
  sessions: ClaudeSessionRegistry;
  /** The conversations of panels, by the agent's own ids. */
  conversations: Map<string, string>;
  /** A workflow run of the session's project, under way in the session's worktree. */
  addRun(): string;
  /** The stored events of a run, the oldest first. */
  stored(runId: string): { type: string; payload: Record<string, any> }[];
}

export interface ClaudeLane extends ClaudeHost {
  manager: ClaudeCodeManager;
  /**
   * Holds the first argument of each emitted event, in the order of arrival.
   */
  events: { [Name in keyof CliManagerEvents]?: CliManagerEvents[Name][0][] };
  /** A turn in the session's chat, or under any other identity that is given. */
  chat(prompt: string, more?: Partial<ClaudeSpawnOptions>): ReturnType<ClaudeCodeManager['spawnCliProcess']>;
  /**
   * A turn for a workflow run. The run id stands in for both the panel id and the session id,
   * unless `more` says otherwise.
   */
  run(
    runId: string,
    prompt: string,
    more?: Partial<ClaudeSpawnOptions>,
  ): ReturnType<ClaudeCodeManager['spawnCliProcess']>;
}

/**
 * The default folder is made anew on each call, so two hosts share a worktree only if the caller
 * passes the same one.
 */
export async function claudeHost(scenario: Scenario, worktree = temporaryFolder()): Promise<ClaudeHost> {
  const model = await scriptedModel(scenario);
  const db = migratedDatabase();
  const logger = recordingLogger();
  // The routers are bound to this database before a manager exists, since the Codex and OMP lanes
  // fetch them later with getInstance.
  ApprovalRouter.initialize(db, logger);
  QuestionRouter.initialize(db, logger);
  ReviewItemRouter.initialize(db);
  const { project, session } = projectWithSession(db, { session: { worktree_path: worktree } });
  // The getters below read this same object on every call, so a setting changed in the middle of a
  // test holds from the next read on.
  const config: ClaudeLaneSettings = { claudeExecutablePath: claudeExecutable() };
  const conversations = new Map<string, string>();
  const sessions = {
    getDbSession: (id: string) => getSession(db, id),
    getProjectById: (id: number) => getProject(db, id),
    // Gives undefined until a conversation has been noted for the panel; claudeLane fills the map
    // from the agent's output.
    getPanelClaudeSessionId: (panelId: string) => conversations.get(panelId),
    addSessionError: () => {},
  };
  const configManager = {
    getConfig: () => config,
    getSystemPromptAppend: () => config.systemPromptAppend,
    getDefaultAgentPermissionMode: () => config.defaultAgentPermissionMode ?? 'default',
    getFanOutDispatch: () => 'workflow',
  } as unknown as ConfigManager;

  // Works in two steps: the call inserts the workflow row once, and the function it returns
  // inserts a new run on each call. So addRun can be used many times without inserting its
  // workflow again.
  const addRunOf = (name: string) => {
    insertRow(db, 'workflows', { id: name, project_id: project.id, name, spec_json: '{}' });
    return () => {
      const id = randomUUID().replaceAll('-', '');
      const owner = { project_id: project.id, session_id: session.id, worktree_path: worktree };
      // The run starts out as running, without passing through queued and starting, so a test can
      // work on it at once.
      insertRow(db, 'workflow_runs', { id, workflow_id: name, status: 'running', ...owner });
      return id;
    };
  };
  const addRun = addRunOf('flow');
  const chatRunId = addRunOf(QUICK_WORKFLOW_NAME)();
  // The session and its chat run refer to each other. The run's row needs the session's id, so the
  // link back can only be written once both rows exist.
  db.prepare('UPDATE sessions SET chat_run_id = ? WHERE id = ?').run(chatRunId, session.id);

  const storedEvents = db.prepare(
    'SELECT event_type, payload_json FROM raw_events WHERE run_id = ? ORDER BY id',
  );
  // Queries afresh on each call, so it also shows what was stored since the last one. A payload
  // that is not valid JSON throws here.
  const stored = (runId: string) =>
    (storedEvents.all(runId) as { event_type: string; payload_json: string }[]).map((row) => ({
      type: row.event_type,
      payload: JSON.parse(row.payload_json),
    }));
  return {
    ...{ model, db, logger, project, session, chatRunId, config, configManager, sessions, conversations },
    addRun,
    stored,
  };
}

/** Everything that a manager tells, by name. */
export function recordedEvents(manager: Pick<AbstractCliManager, 'on'>): ClaudeLane['events'] {
  // Listeners hear only what is emitted after they are added, so this has to be called before the
  // first turn is started.
  const events: ClaudeLane['events'] = {};
  for (const name of EVENT_NAMES) {
    const seen: unknown[] = [];
    // The listener and the result share one array, which is why later events show up in a result
    // that was returned long before. A name that has not been heard yet holds an empty array.
    Object.assign(events, { [name]: seen });
    manager.on(name, (event: unknown) => void seen.push(event));
  }
  return events;
}

/**
 * Stands below the function that uses it, which works because it is read only when that function
 * is called, after the module has loaded.
 */
const EVENT_NAMES = [
  ...(['output', 'spawned', 'exit', 'error'] as const),
  ...(['turn-start', 'turn-end', 'pty-output', 'fast-mode-state', 'background-work'] as const),
];

/** The Claude lane with the real agent, whose model plays the scenario. */
export async function claudeLane(
  scenario: Scenario,
  collaborators: Partial<ClaudeCollaborators> = {},
): Promise<ClaudeLane> {
  const host = await claudeHost(scenario);
  const { model, db, logger, session, sessions, configManager, conversations } = host;
  // Names this session whatever panel is asked for. The collaborators are spread after it, so a
  // test can put in its own lookup.
  const findPanel = () => ({ sessionId: session.id });
  const manager = new ClaudeCodeManager(sessions, logger, configManager, db, { findPanel, ...collaborators });
  onTestFinished(() => manager.killAllProcesses());
  // Settled once, so that all turns of the lane find the same home.
  const home = process.env.HOME ?? temporaryFolder();
  // Replaces the method on this one manager, so that the agents it starts get the scripted model's
  // address and the made-up key.
  manager.getSystemEnvironment = async () => agentEnvironment(model.url, home);
  const events = recordedEvents(manager);
  // The init message carries the agent's own id for the conversation. Noting it under the panel
  // lets the manager find it through getPanelClaudeSessionId; a later init for the same panel
  // overwrites it.
  manager.on('output', ({ panelId, data }) => {
    const { subtype, session_id } = data as { subtype?: string; session_id?: string };
    if (subtype === 'init' && session_id) conversations.set(panelId, session_id);
  });

  // `more` is spread last, so it can replace any of these values, the panel and the session
  // included.
  const chat: ClaudeLane['chat'] = (prompt, more) =>
    manager.spawnCliProcess({
      panelId: 'panel',
      sessionId: session.id,
      worktreePath: session.worktree_path,
      prompt,
      ...more,
    });
  const run: ClaudeLane['run'] = (runId, prompt, more) =>
    chat(prompt, { panelId: runId, sessionId: runId, ...more });
  return { ...host, manager, events, chat, run };
}

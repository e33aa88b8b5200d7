import { onTestFinished } from 'vitest';
import type { CliSpawnOptions } from '../../main/src/services/panels/cli/AbstractCliManager';
import type { TerminalLaneManager } from '../../main/src/services/panels/cli/terminalLaneManager';
import { CodexPtyManager } from '../../main/src/services/panels/codex';
import { OmpPtyManager } from '../../main/src/services/panels/omp';
import { PiPtyManager } from '../../main/src/services/panels/pi';
import { readableText } from '../../main/src/utils/readableText';
import { type GitProject, gitProject, temporaryFolder } from '../builders';
import type { Scenario } from '../model/scriptedModel';
import { type ClaudeHost, type ClaudeLane, claudeHost, recordedEvents } from './claudeLane';
import {
  agentEnvironment,
  installedCodex,
  ompEnvironment,
  ompExecutable,
  piEnvironment,
  piExecutable,
  signInToCodex,
} from './index';

export interface AgentScreen extends ClaudeHost {
  manager: TerminalLaneManager;
  events: ClaudeLane['events'];
  git: GitProject;
  home: string;
  /** Opens the terminal of the session's chat. */
  open(prompt?: string, more?: Partial<CliSpawnOptions>): Promise<void>;
  /** What the terminal has shown, without its colours and spaces: programs skip those that are there already. */
  screen(): string;
  /** How many turns have begun and ended. */
  turns(): (number | undefined)[];
}

/** The real Codex on its own screen. Somebody is signed in, and the model plays the scenario. */
export async function codexScreen(scenario: Scenario): Promise<AgentScreen> {
  return screenOf(scenario, {
    create: ({ sessions, logger, configManager }) =>
      new CodexPtyManager(sessions, logger, configManager, installedCodex),
    environment(model, home) {
      signInToCodex(model, home);
      return agentEnvironment(model, home);
    },
  });
}

/** The same with OMP, which has never been started before. */
export async function ompScreen(scenario: Scenario): Promise<AgentScreen> {
  return screenOf(scenario, {
    create: ({ sessions, logger, configManager }) => new OmpPtyManager(sessions, logger, configManager),
    executable: ompExecutable(),
    environment: ompEnvironment,
  });
}

export async function piScreen(scenario: Scenario): Promise<AgentScreen> {
  return screenOf(scenario, {
    create: ({ sessions, logger, configManager }) => new PiPtyManager(sessions, logger, configManager),
    executable: piExecutable(),
    environment: piEnvironment,
  });
}

interface Agent {
  create: (host: ClaudeHost) => TerminalLaneManager;
  /** Where it is, for those that this program does not find by itself. */
  executable?: string;
  /** Prepares the home as well. */
  environment: (model: string, home: string) => Record<string, string>;
}

async function screenOf(scenario: Scenario, agent: Agent): Promise<AgentScreen> {
  const git = await gitProject();
  const host = await claudeHost(scenario, git.path);
  const home = temporaryFolder();
  const manager = agent.create(host);
  onTestFinished(() => manager.killAllProcesses());
  const environment = agent.environment(host.model.url, home);
  manager.getSystemEnvironment = async () => environment;
  const { executable: path } = agent;
  if (path) manager.testCliAvailability = async () => ({ available: true, path });
  const events = recordedEvents(manager);
  return {
    ...{ ...host, manager, events, git, home },
    open: (prompt = '', more) => {
      const place = { panelId: 'panel', sessionId: host.session.id, worktreePath: git.path };
      const model = 'anthropic/claude-haiku-4-5'; // Codex takes it for another agent's
      return manager.spawnCliProcess({ ...place, runId: host.chatRunId, prompt, model, ...more });
    },
    screen: () =>
      readableText((events['pty-output'] ?? []).map(({ data }) => data).join('')).replace(/\s/g, ''),
    turns: () => [events['turn-start']?.length, events['turn-end']?.length],
  };
}

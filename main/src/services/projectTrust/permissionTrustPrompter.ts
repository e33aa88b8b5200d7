import type { LoggerLike } from '../../../../shared/types/seams';
import type { Project } from '../../database';
import { projectSettingsContainAllowRules } from '../../orchestrator/permissionRules';
import type { Desktop, ShellWindow } from '../../shell';
import { namesOwnPrograms } from '../git/ownPrograms';
import { bringsAgentSettings, bringsSettingsOfOthers, isTrustedInClaude } from './projectTrust';

const [DECLINE, TRUST] = [0, 1];

export interface PermissionTrustPrompterDeps {
  getProject: (projectId: number) => Project | undefined;
  updateProject: (projectId: number, changes: { permission_trust: string }) => unknown;
  getMainWindow: () => ShellWindow | null;
  showMessageBox: Desktop['showMessageBox'];
  /** Whether the project's own settings let agents use tools without asking, or run programs with them. */
  containsAllowRules?: (projectPath: string) => boolean;
  logger: LoggerLike;
}

/** Asks once for each project whether what came with it for agents may count. */
export class PermissionTrustPrompter {
  /** Projects whose question is open. */
  private readonly asking = new Set<number>();

  constructor(private readonly deps: PermissionTrustPrompterDeps) {}

  /** For callers that do not wait. It never rejects; without an answer the rules do not count. */
  async maybePromptForProject(projectId: number | null | undefined): Promise<void> {
    const { getProject, containsAllowRules = needsTrust, logger } = this.deps;
    if (projectId === null || projectId === undefined || this.asking.has(projectId)) return;
    this.asking.add(projectId);
    try {
      const project = getProject(projectId);
      // A project without rules is asked about once it has some.
      if (project?.permission_trust === null && containsAllowRules(project.path)) await this.ask(project);
    } catch (error) {
      logger.warn(`[PermissionTrust] Asking about project ${projectId} failed`, { error: String(error) });
    } finally {
      this.asking.delete(projectId);
    }
  }

  private async ask({ id, name, path }: Project): Promise<void> {
    const { getMainWindow, showMessageBox, updateProject } = this.deps;
    const answer = await showMessageBox(getMainWindow(), {
      message: `Trust the agent settings of "${name}"?`,
      detail:
        `Those in ${path} can allow tools without asking you, and start programs. ` +
        'Trust them only if you trust everyone who can change this repository.',
      buttons: ['Work without them', 'Trust them'],
      defaultId: DECLINE,
      cancelId: DECLINE,
    });
    updateProject(id, { permission_trust: answer === TRUST ? 'trusted' : 'declined' });
  }
}

function needsTrust(projectPath: string): boolean {
  if (projectSettingsContainAllowRules(projectPath) || namesOwnPrograms(projectPath)) return true;
  if (bringsSettingsOfOthers(projectPath)) return true;
  return bringsAgentSettings(projectPath) && !isTrustedInClaude(projectPath);
}

interface RunEventPublisher<RunEvent> {
  publish(runId: string, event: RunEvent): unknown;
}

/** Asks as well when a run begins, since older projects were never asked. Publishing is not affected. */
export function withRunStartedTrustPrompt<RunEvent extends { type: string }>(
  publisher: RunEventPublisher<RunEvent>,
  prompter: Pick<PermissionTrustPrompter, 'maybePromptForProject'>,
  getRunProjectId: (runId: string) => number | null | undefined,
): RunEventPublisher<RunEvent> {
  return {
    publish(runId, event) {
      publisher.publish(runId, event);
      if (event.type !== 'run_started') return;
      try {
        void prompter.maybePromptForProject(getRunProjectId(runId));
      } catch (error) {
        console.error('[Main] Permission-trust prompt: run lookup failed (continuing):', error);
      }
    },
  };
}

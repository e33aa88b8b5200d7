import type { LoggerLike } from '../../../shared/types/seams';
import type { Project } from '../database';
import { projectSettingsContainAllowRules } from '../orchestrator/permissionRules';
import type { Desktop, ShellWindow } from '../shell';

const [KEEP_ASKING, TRUST] = [0, 1];

export interface PermissionTrustPrompterDeps {
  getProject: (projectId: number) => Project | undefined;
  updateProject: (projectId: number, changes: { permission_trust: string }) => unknown;
  getMainWindow: () => ShellWindow | null;
  showMessageBox: Desktop['showMessageBox'];
  /** Whether the project's own settings let agents use tools without asking. */
  containsAllowRules?: (projectPath: string) => boolean;
  logger: LoggerLike;
}

/** Asks once for each project whether the permission rules that came with it may count. */
export class PermissionTrustPrompter {
  /** Projects whose question is open. */
  private readonly asking = new Set<number>();

  constructor(private readonly deps: PermissionTrustPrompterDeps) {}

  /** For callers that do not wait. It never rejects; without an answer the rules do not count. */
  async maybePromptForProject(projectId: number | null | undefined): Promise<void> {
    const { getProject, containsAllowRules = projectSettingsContainAllowRules, logger } = this.deps;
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
      message: `Trust the permission rules of "${name}"?`,
      detail:
        `The agent settings in ${path}/.claude allow some tools without asking you. ` +
        'Trust them only if you trust everyone who can change this repository.',
      buttons: ['Keep asking me', 'Trust these rules'],
      defaultId: KEEP_ASKING,
      cancelId: KEEP_ASKING,
    });
    updateProject(id, { permission_trust: answer === TRUST ? 'trusted' : 'declined' });
  }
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

import type { PermissionMode } from '../../../../../shared/types/permissionMode';
import type { LoggerLike } from '../../../../../shared/types/seams';
import { sourceOfAsk } from '../../../orchestrator/inbox/askers';
import { isLocalOnlyGitWriteCommand, runsOwnPrograms } from '../../../orchestrator/inbox/localGitCommands';
import { isToolAllowed, loadMergedPermissionRules } from '../../../orchestrator/permissionRules';
import type { ChildIdentity } from '../cli/warmChildren';
import {
  type ApprovalBridgeOptions,
  CODEX_APP_SERVER_APPROVAL_SOURCE,
  CodexAppServerApprovalBridge,
} from './appServer/approvalBridge';
import type { ServerNotification } from './appServer/frames';
import { notifications } from './appServer/protocol';
import { CodexAppServerQuestionBridge, type QuestionBridgeOptions } from './appServer/questionBridge';
import type { ServerRequest } from './appServer/serverRequests';

export interface CodexAsksDeps {
  approvalRouter: ApprovalBridgeOptions['approvalRouter'];
  questionRouter: QuestionBridgeOptions['questionRouter'];
  logger: LoggerLike;
}

/**
 * What one process asks of people. It belongs to the process and not to a turn: agents that were sent off go on after
 * the turn, and may need leave for something then.
 */
export class CodexAsks {
  /** Of the latest turn. */
  mode: PermissionMode = 'default';
  private readonly approvals: CodexAppServerApprovalBridge;
  private readonly questions: CodexAppServerQuestionBridge;

  constructor(
    private readonly identity: ChildIdentity,
    { approvalRouter, questionRouter, logger }: CodexAsksDeps,
    tellReason: ApprovalBridgeOptions['tellReason'],
  ) {
    const { runId, spawnKey } = identity;
    const onError = (message: string) => logger.warn(`[CodexSdkManager] ${message}`);
    const common = { runId, source: sourceOfAsk(spawnKey, CODEX_APP_SERVER_APPROVAL_SOURCE), onError };
    this.approvals = new CodexAppServerApprovalBridge({
      ...common,
      approvalRouter,
      isAllowedUnasked: (command, cwd) => this.isOwnGitWrite(command, cwd),
      tellReason,
    });
    this.questions = new CodexAppServerQuestionBridge({ ...common, questionRouter });
  }

  /** Of all threads: a patch is asked about by its item alone. */
  observe({ method, params }: ServerNotification): void {
    const started = method === 'item/started' ? notifications.itemStarted.safeParse(params).data : undefined;
    if (started) this.approvals.observeItem(started.item);
  }

  answer(request: ServerRequest): Promise<void> {
    return request.method === 'item/tool/requestUserInput'
      ? this.questions.handleServerRequest(request)
      : this.approvals.handleServerRequest(request);
  }

  /** A question outlives an agent that has gone by itself, so that it can still be answered. */
  end(isStopped: boolean): void {
    this.approvals.teardown();
    this.questions.teardown({ preserveGates: !isStopped });
  }

  /**
   * In the sandbox Codex cannot write to `.git`, so it asks for each commit. In the mode in which agents decide by
   * themselves nobody needs to be asked about these, unless a rule of the user says otherwise.
   */
  private async isOwnGitWrite(command: string, cwd: string): Promise<boolean> {
    const { worktreePath } = this.identity;
    if (this.mode !== 'auto' || cwd !== worktreePath || !isLocalOnlyGitWriteCommand(command)) return false;
    const rules = { ...loadMergedPermissionRules(worktreePath), allow: ['Bash'] };
    return isToolAllowed('Bash', { command }, rules) && !(await runsOwnPrograms(worktreePath));
  }
}

import { isRecord } from '../../../../../../shared/utils/isRecord';
import type { ApprovalRouter } from '../../../../orchestrator/approvalRouter';
import { errorMessage } from '../../../../utils/errorMessage';
import { commandInside } from './commandInside';
import type { ThreadItem } from './protocol';
import {
  cancelServerRequest,
  SERVER_REQUESTS,
  type ServerRequest,
  type ServerRequestOf,
} from './serverRequests';

export const CODEX_APP_SERVER_APPROVAL_SOURCE = 'approval:codex-app-server';

type Elicitation = ServerRequestOf<'mcpServer/elicitation/request'>;
export type ApprovalRequest = Exclude<ServerRequest, { method: 'item/tool/requestUserInput' }>;

export interface ApprovalBridgeOptions {
  runId: string;
  approvalRouter: Pick<ApprovalRouter, 'requestApproval' | 'clearPendingForSource'>;
  /** Names the agent, so that its end settles only what it has asked. */
  source: string;
  /** Lets a command through that nobody needs to be asked about. */
  isAllowedUnasked?: (command: string, cwd: string) => Promise<boolean>;
  /** Codex has no place for the reason of a refusal, so it is told apart from it. */
  tellReason: (reason: string) => Promise<void>;
  onError: (message: string) => void;
}

/** Brings what Codex wants leave for before a person. The first answer to a request counts, whoever gives it. */
export class CodexAppServerApprovalBridge {
  private readonly pending = new Set<ApprovalRequest>();
  private readonly changesOfItem = new Map<string, object[]>();
  private isDisposed = false;

  constructor(private readonly options: ApprovalBridgeOptions) {}

  get pendingCount(): number {
    return this.pending.size;
  }

  /** Codex asks about a patch by its item alone. */
  observeItem(item: ThreadItem): void {
    if (item.type === 'fileChange') this.changesOfItem.set(item.id, item.changes);
  }

  /** Resolves once the request is answered. Never rejects. */
  async handleServerRequest(request: ApprovalRequest): Promise<void> {
    const { runId, approvalRouter, source, tellReason, onError } = this.options;
    const isForm = request.method === 'mcpServer/elicitation/request' && !isMcpToolCallApproval(request);
    if (this.isDisposed || isForm) return cancelServerRequest(request);
    this.pending.add(request);
    try {
      if (await this.isAllowedUnasked(request)) return request.respond(answerTo(request, true));
      if (this.isDisposed) return; // the turn has ended meanwhile
      const toolName = approvalRequestToolName(request);
      const { behavior, message } = await approvalRouter.requestApproval(
        runId,
        toolName,
        this.approvalInput(request),
        () => {}, // the promise tells as well, and one of them is enough
        source,
      );
      // Before the answer, with which the agent goes on. Codex confirms it only afterwards.
      if (behavior === 'deny' && message && this.pending.has(request)) {
        tellReason(message).catch((error) =>
          onError(`Codex does not hear why it was refused: ${errorMessage(error)}`),
        );
      }
      request.respond(answerTo(request, behavior === 'allow'));
    } catch (error) {
      onError(`Codex approval routing failed for request ${request.id}: ${errorMessage(error)}`);
      cancelServerRequest(request);
    } finally {
      this.pending.delete(request);
    }
  }

  /** Withdraws what is open. From then on every request hears that nobody decides. */
  teardown(): void {
    if (this.isDisposed) return;
    this.isDisposed = true;
    for (const request of this.pending) cancelServerRequest(request);
    this.pending.clear();
    const { runId, approvalRouter, source, onError } = this.options;
    try {
      approvalRouter.clearPendingForSource(runId, source);
    } catch (error) {
      onError(`Failed to clear pending Codex approvals for run ${runId}: ${errorMessage(error)}`);
    }
  }

  private async isAllowedUnasked(request: ApprovalRequest): Promise<boolean> {
    if (request.method !== 'item/commandExecution/requestApproval') return false;
    const { command, cwd, kind, networkApprovalContext, additionalPermissions } = request.params;
    // Leave for more than the command itself is not what the command's name speaks for.
    if (!command || !cwd || kind === 'writeStdin' || networkApprovalContext || additionalPermissions)
      return false;
    return (await this.options.isAllowedUnasked?.(commandInside(command), cwd)) ?? false;
  }

  private approvalInput(request: ApprovalRequest): Record<string, unknown> {
    const { runId } = this.options;
    const { id: requestId, method: appServerMethod, params } = request;
    const { threadId, turnId } = params;
    const itemId = 'itemId' in params ? params.itemId : null;
    const proposedChanges =
      request.method === 'item/fileChange/requestApproval'
        ? this.changesOfItem.get(request.params.itemId)
        : undefined;
    const command = 'command' in params && typeof params.command === 'string' ? params.command : undefined;
    return {
      ...params,
      ...(command && { command: commandInside(command) }),
      ...{ runId, requestId, appServerMethod, threadId, turnId, itemId },
      correlation: { provider: 'codex-app-server', runId, requestId, threadId, turnId, itemId },
      ...(proposedChanges && { proposedChanges }),
    };
  }
}

/** Tool servers can ask for anything. Only the leave to call one of their tools is a person's to give here. */
export function isMcpToolCallApproval({ params: { _meta } }: Elicitation): boolean {
  return isRecord(_meta) && _meta['codex_approval_kind'] === 'mcp_tool_call';
}

/** Under which name people read of the request. */
export function approvalRequestToolName(request: ApprovalRequest): string {
  switch (request.method) {
    case 'item/commandExecution/requestApproval':
      return 'Bash';
    case 'item/fileChange/requestApproval':
      return 'Edit';
    case 'item/permissions/requestApproval':
      return 'Permissions';
    case 'mcpServer/elicitation/request': {
      const { _meta, serverName } = request.params;
      const names = isRecord(_meta) ? [_meta['tool_name'], _meta['toolName']] : [];
      const name = names.find((named) => typeof named === 'string' && named !== '');
      return typeof name === 'string' ? name : `MCP:${serverName}`;
    }
  }
}

/** A permission holds for the turn, and a denied one has every later command looked at more closely. */
export function answerTo(request: ApprovalRequest, isAllowed: boolean): object {
  switch (request.method) {
    case 'item/commandExecution/requestApproval':
    case 'item/fileChange/requestApproval':
      return { decision: isAllowed ? 'accept' : 'decline' };
    case 'item/permissions/requestApproval': {
      const { network, fileSystem } = request.params.permissions;
      if (!isAllowed) return SERVER_REQUESTS[request.method].cancelled;
      return {
        permissions: { ...(network && { network }), ...(fileSystem && { fileSystem }) },
        scope: 'turn',
      };
    }
    case 'mcpServer/elicitation/request':
      return { action: isAllowed ? 'accept' : 'decline', content: null, _meta: null };
  }
}

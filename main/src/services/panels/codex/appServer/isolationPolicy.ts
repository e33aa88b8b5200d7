import { HALVORAN_MCP_SERVER_NAME } from '../../../../../../shared/agents/agentToolNames';
import { answerTo, approvalRequestToolName, isMcpToolCallApproval } from './approvalBridge';
import { cancelServerRequest, type ServerRequest } from './serverRequests';

/**
 * Answers for an agent that may use nothing but the system's own tools, and behind which no run stands that a person
 * could be asked for. The warning says what it was refused.
 */
export function handleIsolationRequest(request: ServerRequest): { warning?: string } {
  if (request.method === 'item/tool/requestUserInput') {
    cancelServerRequest(request);
    return {};
  }
  if (request.method === 'mcpServer/elicitation/request') {
    if (!isMcpToolCallApproval(request)) {
      cancelServerRequest(request);
      return {};
    }
    if (request.params.serverName === HALVORAN_MCP_SERVER_NAME) {
      request.respond(answerTo(request, true));
      return {};
    }
  }
  request.respond(answerTo(request, false));
  return { warning: `an isolated agent was refused "${approvalRequestToolName(request)}"` };
}

/** Tool servers that an agent may use beside its own tools. */
import { HALVORAN_MCP_SERVER_NAME } from '../../../../shared/agents/agentToolNames';

/** All tools of a server, in the words of an agent document. Agents turn other characters of its name into "_". */
export function mcpToolPattern(server: string): string {
  return `mcp__${server.replace(/[^\w-]/g, '_')}__*`;
}

/** The system's own server is for whoever drives a run: an agent hands back text and writes no records. */
export function isGrantableMcpServer(server: string): boolean {
  return server.trim() !== '' && mcpToolPattern(server) !== mcpToolPattern(HALVORAN_MCP_SERVER_NAME);
}

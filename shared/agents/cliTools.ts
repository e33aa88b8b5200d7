/** The tools of an agent tool that an agent document may list, and the one that starts sub-agents. */

/**
 * Neither the system's own tools, since each record has one writer, nor sub-agents are among them.
 */
export const CLI_TOOLS = ['Read', 'Edit', 'Write', 'Bash', 'Grep', 'Glob', 'WebSearch', 'WebFetch'] as const;
export type CliTool = (typeof CLI_TOOLS)[number];

export function isCliTool(value: unknown): value is CliTool {
  return CLI_TOOLS.some((tool) => tool === value);
}

/** Whether a tool call in a stream starts a sub-agent. Older streams say "Task". */
export function isAgentDispatchToolName(name: string): boolean {
  return name === 'Agent' || name === 'Task';
}

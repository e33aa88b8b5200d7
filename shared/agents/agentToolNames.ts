/** The name under which every agent knows the system's own tool server. */
export const HALVORAN_MCP_SERVER_NAME = 'halvoran';
/** Begins the name of each of its tools, as agents know them. */
export const HALVORAN_MCP_TOOL_PREFIX = `mcp__${HALVORAN_MCP_SERVER_NAME}__`;

/**
 * Every tool that the system offers to agents. Where an agent's tool calls are gated, exactly these pass without
 * anyone being asked. Letters and "_" only: some agents turn everything else into "_".
 */
export const HALVORAN_MCP_TOOL_NAMES = [
  'halvoran_ack_design_feedback',
  'halvoran_create_sprint_batch',
  'halvoran_create_task',
  'halvoran_get_design_context',
  'halvoran_get_idea_components',
  'halvoran_get_run',
  'halvoran_get_task',
  'halvoran_list_run_findings',
  'halvoran_list_sprint_tasks',
  'halvoran_list_tasks',
  'halvoran_report_artifact',
  'halvoran_report_finding',
  'halvoran_report_step',
  'halvoran_request_user_input',
  'halvoran_resolve_finding',
  'halvoran_save_design_draft',
  'halvoran_set_idea_component',
  'halvoran_update_sprint_task',
  'halvoran_update_task',
  'halvoran_web_drive',
  'halvoran_web_open',
  'halvoran_web_read',
  'halvoran_web_tabs',
] as const;

export type AgentToolName = (typeof HALVORAN_MCP_TOOL_NAMES)[number];

import { randomBytes } from 'node:crypto';
import type { AgentModelAlias, AgentRuntime, CliTool } from '../../../../shared/agents';
import type { DatabaseLike } from '../../../../shared/types/seams';
import { statement } from '../../database/statement';

/** A project's version of a built-in agent, or an agent of its own. Older databases lack the last columns. */
export interface AgentOverrideRow {
  id: string;
  project_id: number;
  agent_key: string;
  /** Null for an agent of the project's own. */
  base_agent_key: string | null;
  name: string;
  role: string | null;
  description: string;
  system_prompt: string;
  tools_json: string;
  is_custom: 0 | 1;
  version: number;
  created_at: string;
  updated_at: string;
  model?: string | null;
  enabled_mcps_json?: string;
  runtime?: string | null;
  /** Equal to `provider_model`; alone in rows from before that column. */
  codex_model?: string | null;
  provider_model?: string | null;
}

/** What an editor may change about an agent. */
export interface AgentFields {
  role: string | null;
  description: string;
  systemPrompt: string;
  tools: readonly CliTool[];
  enabledMcps: readonly string[];
  model: AgentModelAlias | null;
  runtime: AgentRuntime | null;
  providerModel: string | null;
}

const overridesOfProject = statement<[projectId: number], AgentOverrideRow>(
  'SELECT * FROM agent_overrides WHERE project_id = ? ORDER BY agent_key',
);

const overrideOfKey = statement<[projectId: number, agentKey: string], AgentOverrideRow>(
  'SELECT * FROM agent_overrides WHERE project_id = ? AND agent_key = ?',
);

export function selectAgentOverrides(db: DatabaseLike, projectId: number): AgentOverrideRow[] {
  return overridesOfProject(db).all(projectId);
}

export function selectAgentOverride(
  db: DatabaseLike,
  projectId: number,
  agentKey: string,
): AgentOverrideRow | null {
  return overrideOfKey(db).get(projectId, agentKey) ?? null;
}

const putOverride = statement<[row: Record<string, string | number | null>]>(`
  INSERT INTO agent_overrides (
    id, project_id, agent_key, base_agent_key, name, is_custom, role, description, system_prompt, tools_json,
    enabled_mcps_json, model, runtime, codex_model, provider_model
  ) VALUES (
    @id, @projectId, @agentKey, @baseAgentKey, 'halvoran-' || @agentKey, @baseAgentKey IS NULL, @role, @description,
    @systemPrompt, @tools, @enabledMcps, @model, @runtime, @providerModel, @providerModel
  )
  ON CONFLICT (project_id, agent_key) DO UPDATE SET
    base_agent_key = excluded.base_agent_key,
    is_custom = excluded.is_custom,
    role = excluded.role,
    description = excluded.description,
    system_prompt = excluded.system_prompt,
    tools_json = excluded.tools_json,
    enabled_mcps_json = excluded.enabled_mcps_json,
    model = excluded.model,
    runtime = excluded.runtime,
    codex_model = excluded.codex_model,
    provider_model = excluded.provider_model,
    version = version + 1,
    updated_at = CURRENT_TIMESTAMP`);

/** Creates the row or replaces everything that can be edited. */
export function putAgentOverride(
  db: DatabaseLike,
  place: { projectId: number; agentKey: string; baseAgentKey: string | null },
  fields: AgentFields,
): void {
  putOverride(db).run({
    ...place,
    ...fields,
    id: `ago_${randomBytes(10).toString('hex')}`,
    tools: JSON.stringify(fields.tools),
    enabledMcps: JSON.stringify(fields.enabledMcps),
  });
}

const removeOverride = statement<[projectId: number, agentKey: string]>(
  'DELETE FROM agent_overrides WHERE project_id = ? AND agent_key = ?',
);

export function deleteAgentOverride(db: DatabaseLike, projectId: number, agentKey: string): void {
  removeOverride(db).run(projectId, agentKey);
}

const workflowsOfProject = statement<[projectId: number], { name: string; specJson: string | null }>(
  'SELECT name, spec_json AS specJson FROM workflows WHERE project_id = ? ORDER BY rowid',
);

/** Without those that all projects share. */
export function selectOwnWorkflows(
  db: DatabaseLike,
  projectId: number,
): { name: string; specJson: string | null }[] {
  return workflowsOfProject(db).all(projectId);
}

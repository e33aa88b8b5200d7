import type { ModelInfo } from '@anthropic-ai/claude-agent-sdk';
import { AGENT_MODEL_ALIASES, resolveModelAlias } from '../../../shared/agents';
import type { CatalogModel, ModelCatalog } from '../../../shared/types/modelCatalog';
import { shellPathKnown } from '../utils/shellPath';
import { askClaude, type ClaudeAgentAccess } from './claudeAccount';

const CLAUDE_CATALOG_LIMIT = 12;

/** A picker that opens again must not start another process each time. */
const FRESH_MS = 10 * 60_000;

/** What pickers show above the catalogue, and the words for no choice at all. */
const SHOWN_ALREADY = new Set(
  ['auto', 'default', ...AGENT_MODEL_ALIASES.flatMap((alias) => [alias, resolveModelAlias(alias)])].map(
    (model) => model.toLowerCase(),
  ),
);

/** The further Claude models that the user's account offers. */
export class ClaudeModelCatalogService {
  private known: { catalog: Promise<ModelCatalog>; readAt: number } | undefined;

  constructor(private readonly access: ClaudeAgentAccess) {}

  /** Empty while there is no agent to ask. */
  async getCatalog(): Promise<ModelCatalog> {
    await shellPathKnown();
    if (!this.access.findExecutable()) return { models: [], defaultModel: null };
    if (!this.known || Date.now() - this.known.readAt > FRESH_MS) {
      const catalog = this.readCatalog();
      const known = { catalog, readAt: Date.now() };
      this.known = known;
      catalog.catch(() => {
        if (this.known === known) this.known = undefined;
      });
    }
    return this.known.catalog;
  }

  private async readCatalog(): Promise<ModelCatalog> {
    const rows = await askClaude(this.access, (agent) => agent.supportedModels());
    return { models: projectClaudeModelRows(rows), defaultModel: null };
  }
}

/** In the agent's own order, the most relevant first. Several names of one model make one row. */
export function projectClaudeModelRows(
  rows: readonly (Partial<ModelInfo> | null | undefined)[],
  limit = CLAUDE_CATALOG_LIMIT,
): CatalogModel[] {
  const models: CatalogModel[] = [];
  const taken = new Set<string>();
  for (const row of rows) {
    if (models.length >= limit) break;
    const id = textOf(row?.value);
    if (!row || !id) continue;
    const resolvedModel = textOf(row.resolvedModel) || undefined;
    const key = (resolvedModel ?? id).toLowerCase();
    if (SHOWN_ALREADY.has(id.toLowerCase()) || SHOWN_ALREADY.has(key) || taken.has(key)) continue;
    taken.add(key);
    const label = textOf(row.displayName) || id;
    models.push({ id, ...(resolvedModel && { resolvedModel }), label, description: textOf(row.description) });
  }
  return models;
}

function textOf(value: unknown): string {
  return typeof value === 'string' ? value.trim() : '';
}

/**
 * Claude models by the names people pick, and which provider a model selection belongs to.
 *
 * A selection is stored as it was picked ("opus") and resolved when an agent starts, so that old records
 * follow the current snapshot. "auto" and no selection mean the agent tool's own default.
 */
import type { AgentProvider } from './providers';

/** Re-pin the id and the label together. */
const MODEL_OF_ALIAS = {
  opus: { id: 'claude-opus-5-5[1m]', label: 'Opus 5.5' },
  'opus-250k': { id: 'claude-opus-5-5', label: 'Opus 5.5 · 250K' },
  sonnet: { id: 'claude-sonnet-5-5', label: 'Sonnet 5.5' },
  'sonnet-250k': { id: 'claude-sonnet-5-5', label: 'Sonnet 5.5 · 250K' },
  haiku: { id: 'claude-haiku-4-5', label: 'Haiku 4.5' },
  fable: { id: 'claude-fable-5-2', label: 'Fable 5.2' },
} as const;

export type AgentModelAlias = keyof typeof MODEL_OF_ALIAS;

export const AGENT_MODEL_ALIASES = Object.keys(MODEL_OF_ALIAS) as AgentModelAlias[];

export const AGENT_MODEL_LABELS = Object.fromEntries(
  AGENT_MODEL_ALIASES.map((alias) => [alias, MODEL_OF_ALIAS[alias].label]),
) as Record<AgentModelAlias, string>;

export function isAgentModelAlias(value: unknown): value is AgentModelAlias {
  return AGENT_MODEL_ALIASES.some((alias) => alias === value);
}

/** What the catalogue says about the model of an agent. */
export function agentModelLabel(model: AgentModelAlias | null): string {
  return model ? AGENT_MODEL_LABELS[model] : 'Inherit';
}

/** A selection as records hold it; absent means no pin. */
type Selection = string | null | undefined;

/** Anything but an alias comes back as it is, so that new and custom ids are never blocked. */
export function resolveModelAlias<Value extends Selection>(value: Value): Value | string {
  return isAgentModelAlias(value) ? MODEL_OF_ALIAS[value].id : value;
}

/** The agent SDK's flag for the context window of 1M tokens. It takes the flag for Sonnet 4 only. */
export const CONTEXT_1M_BETA = 'context-1m-2025-08-07';

/** Marks, at the end of a concrete id, the context window of 1M tokens. */
const CONTEXT_1M_SUFFIX = '[1m]';

export function modelSupportsContext1M(model: string): boolean {
  return model.includes('sonnet-4');
}

export function hasContext1MSuffix(model: string): boolean {
  return model.endsWith(CONTEXT_1M_SUFFIX);
}

function withoutContextSuffix(model: string): string {
  return hasContext1MSuffix(model) ? model.slice(0, -CONTEXT_1M_SUFFIX.length) : model;
}

/** The two options of an SDK query that together choose the model and its context window. */
export function sdkModelAndBetas<Value extends Selection>(
  model: Value,
): { model: Value | string; betas: (typeof CONTEXT_1M_BETA)[] } {
  return model && hasContext1MSuffix(model) && modelSupportsContext1M(model)
    ? { model: withoutContextSuffix(model), betas: [CONTEXT_1M_BETA] }
    : { model, betas: [] };
}

/** The model argument of the terminal agent, which has no beta flags. */
export function interactiveModelArg<Value extends Selection>(model: Value): Value | string {
  return sdkModelAndBetas(model).model;
}

export interface GuardedModel {
  concreteId: string;
  label: string;
  fallbackAlias: AgentModelAlias;
}

/** Models that can be withdrawn from an account or a release. */
export const GUARDED_MODELS: readonly GuardedModel[] = [
  { concreteId: MODEL_OF_ALIAS.fable.id, label: MODEL_OF_ALIAS.fable.label, fallbackAlias: 'opus' },
];

export function guardedModelByConcreteId(id: string): GuardedModel | undefined {
  return GUARDED_MODELS.find((guarded) => guarded.concreteId === withoutContextSuffix(id));
}

/** Tells of a guarded concrete id whether this account can use it. */
export type IsModelUsable = (concreteId: string) => boolean;

/** Swaps a withdrawn model for its fallback; asks about guarded models only. */
export function applyModelAvailabilityFallback<Value extends Selection>(
  model: Value,
  isUsable: IsModelUsable,
): Value | string {
  const guarded = model && guardedModelByConcreteId(model);
  return !guarded || isUsable(guarded.concreteId) ? model : resolveModelAlias(guarded.fallbackAlias);
}

/** The id for an agent document and for one-shot queries; null when nothing is pinned. */
export function bareModelId(model: Selection, isUsable: IsModelUsable): string | null {
  if (!isPinned(model)) return null;
  return withoutContextSuffix(applyModelAvailabilityFallback(resolveModelAlias(model), isUsable));
}

/** "claude-opus-4-8[1m]" reads "Opus 4.8 · 1M"; null for an id that is not Claude's or has no version. */
export function claudeModelIdLabel(id: string): string | null {
  const lowerCase = id.toLowerCase();
  if (!lowerCase.startsWith('claude-')) return null;
  const [family, ...rest] = withoutContextSuffix(lowerCase)
    .slice('claude-'.length)
    .split('-')
    .filter(Boolean);
  const version = rest.filter((piece) => /^\d{1,2}$/.test(piece)).join('.'); // longer numbers are dates
  if (!family || !version) return null;
  const name = `${family.charAt(0).toUpperCase()}${family.slice(1)} ${version}`;
  return hasContext1MSuffix(lowerCase) ? `${name} · 1M` : name;
}

export function runModelLabel(model: Selection, provider: AgentProvider): string {
  if (!isPinned(model)) return 'Auto';
  if (provider !== 'claude') return model;
  return isAgentModelAlias(model) ? AGENT_MODEL_LABELS[model] : (claudeModelIdLabel(model) ?? model);
}

/**
 * The selection, unless it belongs to another provider: sessions and runs move between providers and keep
 * what was picked before. Ids of no known family pass.
 */
export function normalizeAgentModelSelection(provider: AgentProvider, model: Selection): string | undefined {
  if (!model?.trim()) return undefined;
  const owners = providersOfModel(model);
  return !owners || owners.includes(provider) ? model : undefined;
}

/** Whether the id names its model provider ("anthropic/claude-haiku-4-5"), as OMP's and pi's always do. */
export function isOmpModelFamily(model: string): boolean {
  return /^[\w.-]+\/./.test(model);
}

function providersOfModel(model: string): AgentProvider[] | null {
  if (isOmpModelFamily(model)) return ['omp', 'pi'];
  if (isAgentModelAlias(model) || /^claude-/i.test(model)) return ['claude'];
  if (/^gpt-/i.test(model)) return ['codex'];
  return null;
}

function isPinned(model: Selection): model is string {
  return Boolean(model?.trim()) && model?.toLowerCase() !== 'auto';
}

/**
 * How hard an agent may think. No value lets the agent decide.
 *
 * Any known word may be stored, since a session can move between providers; whether it suits the provider
 * is decided when an agent starts.
 */
import type { AgentProvider } from './providers';

/** Each scale runs from lowest to highest. */
export const CLAUDE_EFFORT_LEVELS = ['low', 'medium', 'high', 'xhigh', 'max'] as const;
export const CODEX_EFFORT_LEVELS = ['none', 'minimal', 'low', 'medium', 'high', 'xhigh'] as const;
export const OMP_EFFORT_LEVELS = ['off', 'minimal', 'low', 'medium', 'high', 'xhigh', 'max'] as const;

export const ALL_EFFORT_LEVELS = [
  'none',
  'off',
  'minimal',
  'low',
  'medium',
  'high',
  'xhigh',
  'max',
] as const satisfies readonly (ClaudeEffort | CodexEffort | OmpEffort)[];

export type ClaudeEffort = (typeof CLAUDE_EFFORT_LEVELS)[number];
export type CodexEffort = (typeof CODEX_EFFORT_LEVELS)[number];
export type OmpEffort = (typeof OMP_EFFORT_LEVELS)[number];
export type EffortLevel = (typeof ALL_EFFORT_LEVELS)[number];

const LEVELS_OF_PROVIDER = {
  claude: CLAUDE_EFFORT_LEVELS,
  codex: CODEX_EFFORT_LEVELS,
  omp: OMP_EFFORT_LEVELS,
  pi: [], // no pi lane has a place for it
} as const satisfies Record<AgentProvider, readonly EffortLevel[]>;

export type EffortOf<Provider extends AgentProvider> = (typeof LEVELS_OF_PROVIDER)[Provider][number];

export function effortLevelsForProvider(provider: AgentProvider): readonly EffortLevel[] {
  return LEVELS_OF_PROVIDER[provider];
}

export function isValidEffortForProvider<Provider extends AgentProvider>(
  provider: Provider,
  value: unknown,
): value is EffortOf<Provider> {
  return effortLevelsForProvider(provider).some((level) => level === value);
}

export function isAnyEffortLevel(value: unknown): value is EffortLevel {
  return ALL_EFFORT_LEVELS.some((level) => level === value);
}

/** Drops an effort left over from another provider, which an agent would refuse to start with. */
export function normalizeEffortSelection<Provider extends AgentProvider>(
  provider: Provider,
  value: unknown,
): EffortOf<Provider> | undefined {
  return isValidEffortForProvider(provider, value) ? value : undefined;
}

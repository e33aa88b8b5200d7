/** The outside agent tools that do the work, and which of them the user has switched on. */

export const AGENT_PROVIDERS = ['claude', 'codex', 'omp', 'pi'] as const;
export type AgentProvider = (typeof AGENT_PROVIDERS)[number];

export interface AgentProviderDefinition {
  /** Every runtime id of the provider begins with it. */
  runtimePrefix: string;
  /** The provider's structured runtime. */
  sdkRuntime: string;
  /** Whether the provider is on while the user has said nothing. */
  defaultEnabled: boolean;
  /** Whether the provider is there only in Vesk mode. Such a provider is never on by default. */
  requiresVeskMode: boolean;
}

export const AGENT_PROVIDER_REGISTRY = {
  claude: {
    runtimePrefix: 'claude-',
    sdkRuntime: 'claude-sdk',
    defaultEnabled: true,
    requiresVeskMode: false,
  },
  codex: {
    runtimePrefix: 'codex-',
    sdkRuntime: 'codex-sdk',
    defaultEnabled: true,
    requiresVeskMode: false,
  },
  omp: {
    runtimePrefix: 'omp-',
    sdkRuntime: 'omp-sdk',
    defaultEnabled: false,
    requiresVeskMode: false,
  },
  pi: {
    runtimePrefix: 'pi-',
    sdkRuntime: 'pi-sdk',
    defaultEnabled: false,
    requiresVeskMode: true,
  },
} as const satisfies Record<AgentProvider, AgentProviderDefinition>;

/** What users read; a sentence never holds the bare id. */
export const AGENT_PROVIDER_LABELS: Record<AgentProvider, string> = {
  claude: 'Claude',
  codex: 'Codex',
  omp: 'OMP',
  pi: 'Pi',
};

export const DEFAULT_AGENT_PROVIDER: AgentProvider = 'claude';

export function isAgentProvider(value: unknown): value is AgentProvider {
  return AGENT_PROVIDERS.some((provider) => provider === value);
}

export interface ProviderTable<Provider extends string> {
  providers: readonly Provider[];
  definitions: Record<Provider, Pick<AgentProviderDefinition, 'defaultEnabled'>>;
  /** The one that is switched on when a table has nothing else to offer. */
  fallbackProvider: Provider;
}

export const AGENT_PROVIDER_TABLE: ProviderTable<AgentProvider> = {
  providers: AGENT_PROVIDERS,
  definitions: AGENT_PROVIDER_REGISTRY,
  fallbackProvider: DEFAULT_AGENT_PROVIDER,
};

/** One answer for every provider. */
export type AgentProviderAccess = Record<AgentProvider, boolean>;

/** What the settings hold: only what the user said, and whatever else a hand wrote into the file. */
export type StoredProviderAccess<Provider extends string = AgentProvider> =
  Partial<Record<Provider, unknown>> | null | undefined;

export function resolveAgentProviderAccess(access?: StoredProviderAccess): AgentProviderAccess {
  return resolveProviderAccessIn(AGENT_PROVIDER_TABLE, access);
}

/** The user's own answers over the table's defaults. At least one provider is always on. */
export function resolveProviderAccessIn<Provider extends string>(
  table: ProviderTable<Provider>,
  access?: StoredProviderAccess<Provider>,
): Record<Provider, boolean> {
  const chosen = overDefaults(table, access);
  if (isAnyOn(chosen)) return chosen;
  const defaults = overDefaults(table, null);
  return isAnyOn(defaults) ? defaults : { ...defaults, [table.fallbackProvider]: true };
}

export function isProviderVeskGated(provider: AgentProvider): boolean {
  return AGENT_PROVIDER_REGISTRY[provider].requiresVeskMode;
}

/** Switches off, outside Vesk mode, what only Vesk mode offers. Takes a resolved map. */
export function applyVeskProviderGate(access: AgentProviderAccess, veskMode: boolean): AgentProviderAccess {
  if (veskMode) return access;
  const gated = { ...access };
  for (const provider of AGENT_PROVIDERS) {
    if (isProviderVeskGated(provider)) gated[provider] = false;
  }
  // Somebody who kept only a gated provider would otherwise find every launch refused.
  return isAnyOn(gated) ? gated : resolveAgentProviderAccess();
}

export interface ProviderSettings {
  agentProviderAccess?: StoredProviderAccess;
  veskMode?: boolean;
}

/** Which of them the settings let work, all things considered. */
export function workingProviders({
  agentProviderAccess,
  veskMode,
}: ProviderSettings = {}): AgentProviderAccess {
  return applyVeskProviderGate(resolveAgentProviderAccess(agentProviderAccess), veskMode === true);
}

function overDefaults<Provider extends string>(
  table: ProviderTable<Provider>,
  access: StoredProviderAccess<Provider>,
): Record<Provider, boolean> {
  const resolved = {} as Record<Provider, boolean>;
  for (const provider of table.providers) {
    const answer = access?.[provider];
    resolved[provider] = typeof answer === 'boolean' ? answer : table.definitions[provider].defaultEnabled;
  }
  return resolved;
}

function isAnyOn(access: Record<string, boolean>): boolean {
  return Object.values(access).includes(true);
}

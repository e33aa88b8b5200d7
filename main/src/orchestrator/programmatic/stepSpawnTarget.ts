import {
  type AgentProvider,
  type AgentRuntime,
  PROVIDER_DEFAULT_RUNTIME,
  providerForRuntime,
} from '../../../../shared/agents';

/** What a run's agents, their settings and a person's choice for this run say about one agent. */
export interface StepAgentTarget {
  runtime?: AgentRuntime;
  /** Of Claude; says nothing where the step runs elsewhere. */
  model?: string | null;
  /** At whatever other provider the step runs on. */
  providerModel?: string | null;
  /** Its older name. */
  codexModel?: string | null;
}

export interface StepSpawnTarget {
  provider: AgentProvider;
  runtime: AgentRuntime;
  /** Absent leaves it to the agent tool. */
  model?: string;
  /** Who chose the model: the run, the agent, or nobody, because the agent works at another provider. */
  source: 'run' | 'pin' | 'default';
}

/** On what one step's agent runs. Those who start it and those who show it ask here, so that they never differ. */
export function resolveStepSpawnTarget(
  target: StepAgentTarget | null | undefined,
  runProvider: AgentProvider,
  runModel: string | null | undefined,
): StepSpawnTarget {
  const runtime = target?.runtime ?? PROVIDER_DEFAULT_RUNTIME[runProvider];
  const provider = providerForRuntime(runtime);
  const pin = provider === 'claude' ? target?.model : (target?.providerModel ?? target?.codexModel);
  if (pin != null) return { provider, runtime, ...concrete(pin), source: 'pin' };
  if (provider !== runProvider) return { provider, runtime, source: 'default' };
  return { provider, runtime, ...(runModel && { model: runModel }), source: 'run' };
}

/** "auto" is how people pick no model. */
function concrete(model: string): { model?: string } {
  return model.trim() === '' || model.toLowerCase() === 'auto' ? {} : { model };
}

/** How a run's agent is driven, and who walks the steps of its workflow. */

/** "sdk" yields structured events; "interactive" is the agent's own terminal. */
export const CLI_SUBSTRATES = ['sdk', 'interactive'] as const;
export type CliSubstrate = (typeof CLI_SUBSTRATES)[number];

export const DEFAULT_SUBSTRATE: CliSubstrate = 'sdk';

export function isCliSubstrate(value: unknown): value is CliSubstrate {
  return CLI_SUBSTRATES.some((substrate) => substrate === value);
}

/** "orchestrated": one agent reads the steps and reports them; "programmatic": we start an agent for each. */
export const EXECUTION_MODELS = ['orchestrated', 'programmatic'] as const;
export type ExecutionModel = (typeof EXECUTION_MODELS)[number];

/** Where nothing at all chooses. The settings choose "programmatic" unless the user says otherwise. */
export const DEFAULT_EXECUTION_MODEL: ExecutionModel = 'orchestrated';

export function isExecutionModel(value: unknown): value is ExecutionModel {
  return EXECUTION_MODELS.some((model) => model === value);
}

/** A terminal offers no channel through which we could drive it step by step. */
export function isExecutionModelAvailable(model: ExecutionModel, substrate: CliSubstrate): boolean {
  return model === 'orchestrated' || substrate === 'sdk';
}

/** How an orchestrating agent works through lanes: delegating stage by stage, or running prepared scripts. */
export const FAN_OUT_DISPATCHES = ['prose', 'workflow'] as const;
export type FanOutDispatch = (typeof FAN_OUT_DISPATCHES)[number];

/** For callers that name no mode: only the terminal lane has the scripts that "workflow" needs. */
export const DEFAULT_FAN_OUT_DISPATCH: FanOutDispatch = 'prose';
export const INTERACTIVE_FAN_OUT_DISPATCH_DEFAULT: FanOutDispatch = 'workflow';

export function isFanOutDispatch(value: unknown): value is FanOutDispatch {
  return FAN_OUT_DISPATCHES.some((dispatch) => dispatch === value);
}

/** How a run's agent is driven. */

/** "sdk" yields structured events; "interactive" is the agent's own terminal. */
export const CLI_SUBSTRATES = ['sdk', 'interactive'] as const;
export type CliSubstrate = (typeof CLI_SUBSTRATES)[number];

export const DEFAULT_SUBSTRATE: CliSubstrate = 'sdk';

export function isCliSubstrate(value: unknown): value is CliSubstrate {
  return CLI_SUBSTRATES.some((substrate) => substrate === value);
}

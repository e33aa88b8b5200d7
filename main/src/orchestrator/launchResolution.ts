import { type CliSubstrate, DEFAULT_SUBSTRATE, isCliSubstrate } from '../../../shared/types/executionModel';

export interface SubstrateChoice {
  /** Outranks everything, the user's own request included. */
  forcedSubstrate?: unknown;
  requestedSubstrate?: unknown;
  /** The default that the settings give for this kind of run. */
  defaultSubstrate?: unknown;
  env: Record<string, string | undefined>;
}

/** The first choice that names a substrate. What names none is passed over. */
export function resolveSubstrate(choice: SubstrateChoice): CliSubstrate {
  const ladder = [
    choice.forcedSubstrate,
    choice.requestedSubstrate,
    choice.defaultSubstrate,
    choice.env.HALVORAN_SUBSTRATE,
  ];
  return ladder.find(isCliSubstrate) ?? DEFAULT_SUBSTRATE;
}

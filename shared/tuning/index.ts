/**
 * The two dials of a built-in workflow. Main process and page work them out alike.
 *
 * Start with tuningLevels.ts: how thorough the workflow is, from which follows which steps it has.
 *   presets.ts         what each level changes in each workflow
 *   applyPreset.ts     the changed copy
 *   runtimeMix.ts      which provider's agents do the steps
 *   codexPins.ts       what a Claude model and its effort correspond to at Codex
 *   tokenEstimates.ts  what a level is likely to cost
 *
 * Workflows of the user's own have no dials and run as they are written.
 */
export * from './applyPreset';
export * from './codexPins';
export * from './overrideRefusals';
export * from './presets';
export * from './runtimeMix';
export * from './serializeDefinition';
export * from './stepKeys';
export * from './tokenEstimates';
export * from './tuningLevels';

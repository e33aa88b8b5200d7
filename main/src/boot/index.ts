/**
 * The start of the main process: every service in the order in which it is built.
 *
 * Start with bootSteps.ts, the list of slots. Each feature has a composition file here (gitComposition.ts) that
 * builds its services, declares them as members of `AppServices` and fills its slot.
 *   bootStep.ts        what a step is given and may ask for later
 *   bootRecovery.ts    what a start settles after the last process
 *
 * Imported by the entry, elsewhere only for its types. Imports everything.
 */
export type { BootHooks } from './bootStep';
export { BOOT_SLOTS, runBootSlots } from './bootSteps';

/**
 * What stands in a gate's card in the inbox, and what its answer brings about.
 *
 * `HumanStepManager` beside this folder opens gates and lets runs go on; `GateSideEffects` applies an approval.
 *   adversarialReviewGateBody.ts     the design gate: what the reviewer raised, and what each answer does
 *   partialSprintGateSummary.ts      the last gate of a sprint that left tasks undone
 *   gateBody.ts                      chooses between them
 *   gateItems.ts                     the reads of open gates
 *   humanPrerequisites.ts            work in a sprint that only a person can do
 *   projectSettings.ts               how thorough a project's solutions are to be
 *   reviewQueueHumanGateWiring.ts    the gates of a run that we lead step by step
 *
 * Import each module by its own path.
 */
export {};

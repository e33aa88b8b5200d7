/**
 * How a run of a workflow begins, and what it has come to.
 *
 * Start with runCreation.ts, which only `WorkflowRegistry` calls.
 *   transitions.ts          every write of a run's status, and who hears of it
 *   runQueueDiscipline.ts   how everybody who changes a run takes their turn
 *   runGraph.ts             which definition the run executes
 *   runLeader.ts            who leads it through its steps
 *   sessionRunOutcomes.ts   what is written down once the work is delivered or given up
 *
 * `resolveLaunch` beside this folder settles permissions, runtime and model. Import each module by its own path.
 */
export {};

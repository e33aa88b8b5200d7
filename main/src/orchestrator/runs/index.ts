/**
 * How a run of a workflow begins, goes on, and what it has come to. `RunExecutor` drives it.
 *
 * Start with runCreation.ts, which only `WorkflowRegistry` calls.
 *   transitions.ts          every write of a run's status, and who hears of it
 *   runPrompt.ts            what the agent that leads a run is told; seedBlocks.ts and seedTasksBlock.ts, on what
 *                           it works
 *   nextTurns.ts            what somebody wants it to do next; runSteering.ts, how its walk is steered
 *   runEventBridge.ts       from what agents say to the page
 *   runTurns.ts             what the agents of its steps said last
 *   runQueueDiscipline.ts   how everybody who changes a run takes their turn
 *   usage/                  what it has used, out of what its agents told
 *   runGraph.ts             which definition the run executes
 *   runLeader.ts            who leads it through its steps
 *   stepTransitionBridge.ts how the timeline of a run moves; phaseState.ts and runListings.ts tell where it stands
 *   runRecovery.ts          what becomes of runs that a quit or a crash has cut off; stuckDetector.ts finds those that
 *                           wait for nothing
 *   sessionRunOutcomes.ts   what is written down once the work is delivered or given up
 *
 * `resolveLaunch` beside this folder settles permissions, runtime and model. Import each module by its own path.
 */
export {};

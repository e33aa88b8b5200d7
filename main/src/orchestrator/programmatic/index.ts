/**
 * Runs that we lead ourselves: an agent for each step, people at the gates, several tasks at once in a sprint.
 *
 * Start with workflowController.ts, then outerWalk.ts, which goes through the steps. A step with `fanOut` goes on in
 * dispatchPool.ts, which keeps lanes at work, and laneWalk.ts, which takes one task through its chain.
 *   controllerTypes.ts  what the walk and the world around it say to each other; it stores and starts nothing itself
 *   walk.ts, fanOut.ts  what all who take part in a walk, and in its lanes, share
 *   reviewLoops.ts      rounds of review before people see a design; stepVerdicts.ts reads what agents decided
 *   laneVerification.ts waits until somebody has looked at what a lane built
 *   laneTriage.ts       asks the supervisor about lanes that fail
 *   systemicPauses.ts   waits for the end of limits and outages; systemicParks.ts holds the lanes that ran into one
 *   commitIntegrity.ts, laneBuildSlots.ts, buildBreaks.ts
 *                       what comes of many agents building in one folder
 *   runDirectives.ts    how people steer a run that is under way
 *
 * Around the walk, defaultProgrammaticRunner.ts puts together what one run needs:
 *   spawnStepRunner.ts  starts the agent of a step; stepPrompt.ts, stepContracts.ts and groundingReaders.ts tell it what
 *                       to do, and stepSpawnTarget.ts where it runs
 *   programmaticRunHost.ts
 *                       answers the walk; hostTriage.ts and hostAdvice.ts do what the supervisor decides, hostCards.ts
 *                       and runFindings.ts tell people about the run
 *   gateTypes.ts, monitorTypes.ts
 *                       what gates and supervisor are asked
 *   sprintFanOutDriver.ts, environmentActions.ts
 *                       the lanes as they are stored, and the worktree that they share
 */
export type * from './controllerTypes';
export { createRunDirectives, type RunDirectives } from './runDirectives';
export { resolveStepSpawnTarget, type StepAgentTarget, type StepSpawnTarget } from './stepSpawnTarget';
export { WorkflowController } from './workflowController';

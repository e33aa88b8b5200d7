/**
 * The tasks of a sprint while they are worked on, one lane for each.
 *
 * Start with laneTable.ts, the rows and what is worked out from them.
 *   eligibility.ts       which tasks may go into a sprint
 *   laneVerification.ts  what the verification of a lane's work has said
 *   laneDispatch.ts      reads from an agent's calls how far a task has come
 *   sprintTools.ts       what agents can do with the sprint of their run
 *
 * Only `SprintLaneStore` beside this folder writes through it.
 */
export * from './sprintTools';

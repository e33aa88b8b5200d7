/**
 * What people, and the supervisor of a run, do to a run that is under way.
 *
 * Each operation is one function with a record of what it needs. It answers what it did, or why there was nothing to
 * do (`NoOp`). All go the same way, which stopRun.ts begins: whatever the agent waits for is answered, the agent is
 * stopped at once, and the status is written as a task of the run's queue, when the stopped turn has let go of it.
 *
 *   cancelRunHandler.ts, pauseRunHandler.ts     ends it, or puts it aside
 *   cancelAndRestartHandler.ts, runCopy.ts      begins it anew
 *   nudgeRunHandler.ts                          tells a run that rests what to do next
 *   resumeRunHandler.ts, reopenRunHandler.ts    let a paused, or a failed, run go on; wakeRun.ts says with what
 *   rewindRunHandler.ts                         does it again from an earlier step on
 *   interruptAndSendHandler.ts                  the same in the middle of a turn
 *   answerRecoveryGateHandler.ts                answers a question whose agent has died
 *   askUserQuestionFailureDetector.ts           finds the questions whose answers would not arrive
 *   addressFindingsHandler.ts                   sends it back to work on what was found wrong with it
 *   runCloseOut.ts                              delivers or dismisses a run with a worktree of its own
 *
 * For runs that we lead through their steps ourselves:
 *   retryRunHandler.ts                          goes on where one has failed
 *   laneRewindHandler.ts                        sends one task of a sprint back
 *   handoverRunHandler.ts, handoverBrief.ts     lets one agent take over for good; finalGateHandover.ts finds out when
 *                                               a person's words mean that
 *   monitorActionSinks.ts                       what the supervisor of a run writes without asking anybody
 */
export {};

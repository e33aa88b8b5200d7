/**
 * Why the state of a run left nothing to do. The page has a sentence for each in `renderer/src/data/refusals.ts`, and a
 * new one does not compile without it.
 */
export type NoOpReason =
  | 'not_found'
  /** The run moved on while it was being asked. */
  | 'race'
  | 'terminal'
  | 'blocked'
  | 'execute_failed'
  | 'fanout_settled'
  | 'integrated'
  | 'no_batch'
  | 'no_chain'
  | 'no_session'
  | 'no_target_step'
  | 'not_failed'
  | 'not_idle'
  | 'not_live'
  | 'not_pausable'
  | 'not_paused'
  | 'not_programmatic'
  | 'not_retryable'
  | 'not_rewindable'
  | 'not_sdk'
  | 'not_switchable'
  /** Its agent has said its last word, but the run has not come to rest yet. */
  | 'parked'
  | 'target_not_prior'
  | 'task_not_found'
  | 'unknown_step';

/** An operation on a run that has changed nothing. It is an answer, never an error. */
export interface NoOp<Reason extends NoOpReason = NoOpReason> {
  noOp: true;
  reason: Reason;
}

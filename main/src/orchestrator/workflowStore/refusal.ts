export type WorkflowRefusalCode =
  | 'not_found'
  /** It would take the runs along that hang on it. */
  | 'has_runs'
  | 'already_exists'
  /** It belongs to Halvoran, which counts on it. */
  | 'reserved'
  /** Only the workflows that come with Halvoran can do this. */
  | 'not_built_in'
  | 'invalid_workflow';

/** What the store of workflows does not do. The message names the operation, and callers act on the code. */
export class WorkflowRefusal extends Error {
  override readonly name = 'WorkflowRefusal';

  constructor(
    readonly code: WorkflowRefusalCode,
    operation: string,
    reason: string,
  ) {
    super(`WorkflowRegistry.${operation}: ${reason}`);
  }
}

export function refusal(
  operation: string,
  reason: string,
  code: WorkflowRefusalCode = 'invalid_workflow',
): WorkflowRefusal {
  return new WorkflowRefusal(code, operation, reason);
}

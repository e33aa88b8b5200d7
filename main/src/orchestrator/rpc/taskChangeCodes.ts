import { TaskChangeError } from '../../../../shared/types/backlog';
import { codeTable } from './errors';

/** For every procedure that changes the backlog, directly or by what it decides. */
export const taskChangeCodes = codeTable(TaskChangeError, {
  not_found: 'NOT_FOUND',
  concurrency: 'CONFLICT',
  invalid_parent: 'BAD_REQUEST',
  invalid_lineage: 'BAD_REQUEST',
  idea_needs_epic: 'CONFLICT',
  invalid_dependency: 'BAD_REQUEST',
  dependency_cycle: 'CONFLICT',
  forbidden_stage: 'FORBIDDEN',
  active_runs: 'CONFLICT',
  invalid_executor: 'BAD_REQUEST',
  invalid_file: 'BAD_REQUEST',
  empty_title: 'BAD_REQUEST',
  experiment_sandboxed: 'CONFLICT',
  experiment_sweep_failed: 'INTERNAL_SERVER_ERROR',
  remote_only: 'FORBIDDEN',
  ref_conflict: 'CONFLICT',
});

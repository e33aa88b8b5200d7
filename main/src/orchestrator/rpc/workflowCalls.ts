/*
 * Runs a piece of work against the workflow registry for the RPC procedures and turns whatever it
 * throws into a `TRPCError`, with the original error as its cause.
 */
import { TRPCError } from '@trpc/server';
import { errorMessage } from '../../utils/errorMessage';
import type { WorkflowRegistry } from '../workflowRegistry';
import { WorkflowRefusal, type WorkflowRefusalCode } from '../workflowStore/refusal';
import { type RpcContext, requireField } from './context';
import './contracts/workflowRegistry';
import type { RpcErrorCode } from './errors';

type Work<Answer> = (registry: WorkflowRegistry) => Answer;

/** Answers what the registry answers. Its refusals become errors of the RPC tree. */
export function callWorkflows<Answer>(context: RpcContext, work: Work<Answer>): Answer {
  // Stays outside the `try`, so that an error thrown here keeps its own code.
  const registry = requireField(context, 'workflowRegistry');
  try {
    // Only synchronous throws are mapped: a promise returned by `work` is not awaited, so its
    // rejection would pass by the `catch`.
    return work(registry);
  } catch (error) {
    throw mapRegistryError(error);
  }
}

export function changeWorkflows(context: RpcContext, work: Work<void>): { ok: true } {
  callWorkflows(context, work);
  return { ok: true };
}

/**
 * The `Record` type makes a new refusal code a type error until it has an entry here.
 */
const CODES: Record<WorkflowRefusalCode, RpcErrorCode> = {
  not_found: 'NOT_FOUND',
  has_runs: 'CONFLICT',
  already_exists: 'CONFLICT',
  reserved: 'BAD_REQUEST',
  not_built_in: 'BAD_REQUEST',
  invalid_workflow: 'BAD_REQUEST',
};

/** Whatever else stops the registry is about the input as well. */
function mapRegistryError(error: unknown): TRPCError {
  const code = error instanceof WorkflowRefusal ? CODES[error.code] : 'BAD_REQUEST';
  return new TRPCError({ code, message: errorMessage(error), cause: error });
}

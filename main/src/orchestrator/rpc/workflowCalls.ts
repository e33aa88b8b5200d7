import { TRPCError } from '@trpc/server';
import type { WorkflowRegistry } from '../workflowRegistry';
import { type RpcContext, requireField } from './context';
import './contracts/workflowRegistry';
import type { RpcErrorCode } from './errors';

type Work<Answer> = (registry: WorkflowRegistry) => Answer;

/** Answers what the registry answers. Its refusals get the code by which the page tells them apart. */
export function callWorkflows<Answer>(context: RpcContext, work: Work<Answer>): Answer {
  const registry = requireField(context, 'workflowRegistry');
  try {
    return work(registry);
  } catch (error) {
    throw mapRegistryError(error);
  }
}

export function changeWorkflows(context: RpcContext, work: Work<void>): { ok: true } {
  callWorkflows(context, work);
  return { ok: true };
}

/** The words that workflowStore/refusal.ts promises; every other refusal is about the input. */
const CODES: readonly (readonly [words: string, code: RpcErrorCode])[] = [
  ['not found', 'NOT_FOUND'],
  ['run history', 'CONFLICT'],
  ['already exists', 'CONFLICT'],
];

function mapRegistryError(error: unknown): TRPCError {
  const message = error instanceof Error ? error.message : String(error);
  const code = CODES.find(([words]) => message.includes(words))?.[1] ?? 'BAD_REQUEST';
  return new TRPCError({ code, message, cause: error });
}

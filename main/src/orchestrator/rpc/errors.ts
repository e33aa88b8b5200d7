import { TRPCError } from '@trpc/server';
import { RunFileError, type RunFileErrorReason } from '../sessions/runFileError';
import type { RefusalReason } from './refusalReasons';

export type RpcErrorCode = TRPCError['code'];

type CodedErrorClass<Code extends string> = abstract new (...args: never[]) => Error & { code: Code };

export interface CodeTable {
  errorClass: CodedErrorClass<string>;
  codes: Readonly<Partial<Record<string, RpcErrorCode>>>;
}

/** One class of errors that callers act on, and the RPC code of each of its codes. */
export function codeTable<Code extends RefusalReason>(
  errorClass: CodedErrorClass<Code>,
  codes: Record<Code, RpcErrorCode>,
): CodeTable {
  return { errorClass, codes };
}

/**
 * Throws a domain error as an RPC error whose message begins with the domain's own code. Errors of no table
 * pass unchanged, and the page hears of an internal error.
 */
export function rethrowAsRpcError(error: unknown, ...tables: CodeTable[]): never {
  for (const { errorClass, codes } of tables) {
    if (!(error instanceof errorClass)) continue;
    const code = codes[error.code];
    if (code) throw new TRPCError({ code, message: `${error.code}: ${error.message}`, cause: error });
  }
  throw error;
}

const RUN_FILE_CODES: Record<RunFileErrorReason, RpcErrorCode> = {
  'session-not-found': 'NOT_FOUND',
  'not-found': 'NOT_FOUND',
  'no-worktree': 'PRECONDITION_FAILED',
  'worktree-missing': 'PRECONDITION_FAILED',
  'invalid-path': 'BAD_REQUEST',
  'not-a-directory': 'BAD_REQUEST',
  'not-a-file': 'BAD_REQUEST',
};

export function runFileErrorCode(reason: RunFileErrorReason): RpcErrorCode {
  return RUN_FILE_CODES[reason];
}

/** The file explorer shows these messages, so they arrive as they are. */
export async function withRunFileErrorMapping<Result>(handler: () => Result): Promise<Awaited<Result>> {
  try {
    return await handler();
  } catch (error) {
    if (!(error instanceof RunFileError)) throw error;
    throw new TRPCError({ code: runFileErrorCode(error.reason), message: error.message, cause: error });
  }
}

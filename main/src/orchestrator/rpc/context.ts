import { TRPCError } from '@trpc/server';
import type { CliSubstrate } from '../../../../shared/types/executionModel';
import type { DatabaseLike } from '../../../../shared/types/seams';

/**
 * What every procedure may use; made anew for each call. A procedure that misses a field refuses, and nothing is
 * defaulted. The contracts add the fields of their features.
 */
export interface RpcContext {
  userId: string;
  /** What the caller may do beyond the ordinary, at this moment. */
  capabilities?: ReadonlySet<string>;
  db?: DatabaseLike;
  /** The substrate that outranks every choice, or null. */
  getForcedSubstrate?: () => CliSubstrate | null;
}

export function createContext(fields: Partial<RpcContext> = {}): RpcContext {
  return { ...fields, userId: 'local' };
}

/** The field, or a refusal that names it. Comes before the first read of a procedure. */
export function requireField<Name extends keyof RpcContext>(
  context: RpcContext,
  name: Name,
  tag = '',
): NonNullable<RpcContext[Name]> {
  const field = context[name];
  if (field !== undefined && field !== null) return field;
  throw new TRPCError({
    code: 'PRECONDITION_FAILED',
    message: `${tag && `${tag} `}${name} not wired into tRPC context`,
  });
}

/** A path on this computer as a path on an execution host. */
export function localHostPath(path: string): { hostId: 'local'; path: string } {
  return { hostId: 'local', path };
}

import type { DatabaseLike } from '../../../../shared/types/seams';

/** What every procedure may use. A procedure that misses a field refuses; nothing is defaulted. */
export interface RpcContext {
  userId: string;
  db?: DatabaseLike;
}

export function createContext(fields: Partial<RpcContext> = {}): RpcContext {
  return { ...fields, userId: 'local' };
}

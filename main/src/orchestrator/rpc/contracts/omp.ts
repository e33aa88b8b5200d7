/*
 * Adds the optional omp fields to the context of procedures.
 */
import type { OmpControlPlaneAdapter } from '../../../../../shared/types/omp';
import type { OmpAuditSink, OmpCommandAdapter } from '../../../../../shared/types/ompCommand';

declare module '../context' {
  interface RpcContext {
    ompControlPlane?: OmpControlPlaneAdapter;
    ompCommandAdapter?: OmpCommandAdapter;
    /**
     * `requireField` lets `false` through, as it refuses only undefined and null.
     */
    isOmpFleetReachable?: boolean;
    ompAuditSink?: OmpAuditSink;
  }
}

/*
 * Adds the worktree monitor to the RPC context as an optional field.
 */
import type { WorktreeMonitorProvider } from '../../../services/worktreeMonitorProvider';

declare module '../context' {
  interface RpcContext {
    worktreeMonitor?: WorktreeMonitorProvider;
  }
}

/*
 * Adds the workflow registry to the RPC context as an optional field.
 */
import type { WorkflowRegistry } from '../../workflowRegistry';

declare module '../context' {
  interface RpcContext {
    workflowRegistry?: WorkflowRegistry;
  }
}

/*
 * Merges an optional `AgentOverrideRouter` into the context that procedures receive.
 */
import type { AgentOverrideRouter } from '../../agentOverrideRouter';

declare module '../context' {
  interface RpcContext {
    agentOverrideRouter?: AgentOverrideRouter;
  }
}

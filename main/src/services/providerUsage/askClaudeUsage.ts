import { askClaude, type ClaudeAgentAccess } from '../claudeAccount';
import type { ClaudeUsagePoll } from './claudeUsage';

/** Asks the user's `claude` how much of the subscription is used. */
export async function askClaudeUsage(access: ClaudeAgentAccess): Promise<ClaudeUsagePoll> {
  const usage = await askClaude(access, (agent) =>
    agent.usage_EXPERIMENTAL_MAY_CHANGE_DO_NOT_RELY_ON_THIS_API_YET({ skipBehaviors: true }),
  );
  return {
    subscriptionType: usage.subscription_type,
    rateLimitsAvailable: usage.rate_limits_available,
    rateLimits: usage.rate_limits,
  };
}

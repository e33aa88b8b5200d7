/**
 * How far the five parts of an idea have come.
 *
 * Start with resolveIdeaComponents.ts: what somebody has set counts, and the rest follows from what the idea has.
 *   ideaComponentRouter.ts    the one writer of what is set
 *   listIdeaArtifactLinks.ts  where the work on each part can be read
 *   agentTools.ts             what agents are offered
 *
 * Modules of the orchestration core import single files; the composition imports this one.
 */
export { registerIdeaComponentTools } from './agentTools';
export { IdeaComponentRouter } from './ideaComponentRouter';
export { resolveIdeaComponents } from './resolveIdeaComponents';

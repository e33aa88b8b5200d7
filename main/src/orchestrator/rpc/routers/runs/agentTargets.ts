import { TRPCError } from '@trpc/server';
import { z } from 'zod';
import {
  AGENT_MODEL_ALIASES,
  type EffortLevel,
  isAnyEffortLevel,
  WORKFLOW_LAUNCHABLE_RUNTIMES,
} from '../../../../../../shared/agents';
import {
  clearRunAgentTargets,
  readRunAgentTargets,
  type SwitchRunAgentsDeps,
  switchRunAgents,
} from '../../../runControl/switchRunAgents';
import { protectedProcedure } from '../../procedures';

let deps: SwitchRunAgentsDeps | undefined;

/** Called once runs can be executed. */
export function setAgentTargetDeps(given: SwitchRunAgentsDeps | undefined): void {
  deps = given;
}

function requireAgentTargetDeps(): SwitchRunAgentsDeps {
  if (deps) return deps;
  const message = 'agent target dependencies not wired yet. Call setAgentTargetDeps() at boot.';
  throw new TRPCError({ code: 'METHOD_NOT_SUPPORTED', message });
}

const ofRun = z.strictObject({ runId: z.string().min(1) });

const target = z.strictObject({
  runtime: z.enum(WORKFLOW_LAUNCHABLE_RUNTIMES).optional(),
  model: z.enum(AGENT_MODEL_ALIASES).nullable().optional(),
  providerModel: z.string().trim().min(1).nullable().optional(),
  effort: z.custom<EffortLevel>(isAnyEffortLevel).nullable().optional(),
});

export const agentTargetProcedures = {
  /** Answers a pause after a limit: the step begins again with other agents. */
  switchPausedStepAgents: protectedProcedure
    .input(ofRun.extend({ target }))
    .mutation(({ input }) => switchRunAgents(input, requireAgentTargetDeps())),
  clearRunAgentTargets: protectedProcedure
    .input(ofRun)
    .mutation(({ input }) => clearRunAgentTargets(input, requireAgentTargetDeps())),
  runAgentTargets: protectedProcedure
    .input(ofRun)
    .query(({ input }) => readRunAgentTargets(requireAgentTargetDeps().db, input.runId)),
};

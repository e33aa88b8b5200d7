/** Who does the work of a run, who checks it and who leads it, and how a launch says so. */
import { type AgentProvider, workingProviders } from '../../../../shared/agents/providers';
import {
  providerForRuntime,
  WORKFLOW_LAUNCHABLE_RUNTIMES,
  type WorkflowLaunchableRuntime,
} from '../../../../shared/agents/runtimes';
import {
  DEFAULT_RUNTIME_MIX,
  isMixedRuntimeMix,
  primaryProviderForMix,
  RUNTIME_MIXES,
  type RuntimeMix,
  VERIFICATION_AGENT_KEYS,
} from '../../../../shared/tuning';
import type { AppConfig } from '../../../../shared/types/config';
import { type ExecutionModel, providerSupportsOrchestrated } from '../../../../shared/types/executionModel';
import { workflowRunTypeKey } from '../../../../shared/types/sessionDefaults';
import type { Workflow } from '../../../../shared/types/workflowRows';
import { isHalvoranWorkflowName } from '../../../../shared/types/workflows';
import { launchOptions } from '../../data/launchOptions';

export interface Staffing {
  worker: WorkflowLaunchableRuntime;
  checker: AgentProvider;
  leader: ExecutionModel;
}

/** What it is when the person changes nothing. Nobody in it is switched off, while another is on. */
export function usualStaffing(workflow: Workflow, settings: Partial<AppConfig> = {}): Staffing {
  const wanted = wantedStaffing(workflow, settings);
  const access = workingProviders(settings);
  const isOn = (runtime: WorkflowLaunchableRuntime) => access[providerForRuntime(runtime)];
  const worker = isOn(wanted.worker) ? wanted.worker : WORKFLOW_LAUNCHABLE_RUNTIMES.find(isOn);
  return worker === wanted.worker && access[wanted.checker]
    ? wanted
    : possible({
        ...wanted,
        worker: worker ?? wanted.worker,
        checker: providerForRuntime(worker ?? wanted.worker),
      });
}

function wantedStaffing(workflow: Workflow, settings: Partial<AppConfig>): Staffing {
  const { agentRuntime, substrate } = usualLaunch(workflow, settings);
  const mix = mixOf(workflow);
  const claude = substrate === 'interactive' ? 'claude-interactive' : 'claude-sdk';
  const own = agentRuntime === undefined || agentRuntime === 'claude-sdk' ? claude : agentRuntime;
  const worker = mix === DEFAULT_RUNTIME_MIX ? own : RUNTIMES[primaryProviderForMix(mix)];
  const checker = isMixedRuntimeMix(mix) ? otherThan(primaryProviderForMix(mix)) : providerForRuntime(worker);
  const leader = settings.defaultExecutionModel ?? 'programmatic';
  return possible({ worker, checker, leader });
}

/** `change` as the person made it, and of the rest whatever goes together with it. */
export function restaffed(before: Staffing, change: Partial<Staffing>): Staffing {
  const next = { ...before, ...change };
  const provider = providerForRuntime(next.worker);
  // One who works alone, or leads all others, also checks.
  const isAlone = change.leader === 'orchestrated' || !mayBeChecked(next.worker);
  const didOwnChecks = before.checker === providerForRuntime(before.worker);
  if (isAlone || (change.worker && didOwnChecks)) next.checker = provider;
  return possible(next);
}

/** Only a run that we lead ourselves can have agents of two makers, and one in a terminal leads itself. */
function possible(staffing: Staffing): Staffing {
  const { worker, checker } = staffing;
  const provider = providerForRuntime(worker);
  if (worker === 'claude-interactive') return { worker, checker: provider, leader: 'orchestrated' };
  const needsUs = checker !== provider || !providerSupportsOrchestrated(provider);
  return needsUs ? { ...staffing, leader: 'programmatic' } : staffing;
}

/** Whether it can be said who leads. */
export const mayLead = ({ worker }: Staffing): boolean =>
  worker !== 'claude-interactive' && providerSupportsOrchestrated(providerForRuntime(worker));

/** Whether another maker's agents can check the work of this one. */
export const mayBeChecked = (worker: WorkflowLaunchableRuntime): boolean =>
  worker === 'claude-sdk' || worker === 'codex-sdk';

export const hasChecks = ({ name }: Workflow): boolean =>
  isHalvoranWorkflowName(name) && VERIFICATION_AGENT_KEYS[name].length > 0;

/**
 * The same in the words of a launch. What nobody has chosen is left out: of variants that take turns, each brings its
 * own agent and model.
 */
export function staffedLaunch(
  workflow: Workflow,
  staffing: Staffing,
  { settings = {}, takesTurns = false }: { settings?: Partial<AppConfig>; takesTurns?: boolean } = {},
) {
  const { worker, leader } = staffing;
  const { agentRuntime, substrate, model } = usualLaunch(workflow, settings);
  const usual = usualStaffing(workflow, settings);
  const isUsual = worker === usual.worker && staffing.checker === usual.checker && leader === usual.leader;
  const isReplaced = worker !== wantedStaffing(workflow, settings).worker;
  const isChosen = !isUsual || isReplaced || agentRuntime !== undefined || substrate === 'interactive';
  const suitsModel = providerForRuntime(worker) === providerForRuntime(agentRuntime ?? 'claude-sdk');
  const mix = isHalvoranWorkflowName(workflow.name) ? wantedMix(staffing) : DEFAULT_RUNTIME_MIX;
  return {
    ...(isChosen ? { agentRuntime: worker } : { substrate }),
    ...(!isUsual && { executionModel: leader }),
    ...(suitsModel && !(takesTurns && isUsual) && { model }),
    ...(mix !== mixOf(workflow) && { runtimeMix: mix }),
  };
}

const usualLaunch = (workflow: Workflow, settings: Partial<AppConfig>) =>
  launchOptions(workflowRunTypeKey(workflow.id), undefined, settings as AppConfig);

const RUNTIMES = { claude: 'claude-sdk', codex: 'codex-sdk' } as const;

const otherThan = (provider: AgentProvider): AgentProvider => (provider === 'claude' ? 'codex' : 'claude');

const mixOf = ({ name, runtime_mix }: Workflow): RuntimeMix =>
  (isHalvoranWorkflowName(name) && runtime_mix) || DEFAULT_RUNTIME_MIX;

/** One agent that leads the whole run needs none, whoever it is. */
function wantedMix({ worker, checker, leader }: Staffing): RuntimeMix {
  const provider = providerForRuntime(worker);
  const mix = RUNTIME_MIXES.find(
    (one) => primaryProviderForMix(one) === provider && isMixedRuntimeMix(one) === (checker !== provider),
  );
  return leader === 'orchestrated' ? DEFAULT_RUNTIME_MIX : (mix ?? DEFAULT_RUNTIME_MIX);
}

import { useQueries, useQuery } from '@tanstack/react-query';
import { useState } from 'react';
import { z } from 'zod';
import { isAnyEffortLevel } from '../../../shared/agents/effort';
import { AGENT_PROVIDER_LABELS, AGENT_PROVIDERS, workingProviders } from '../../../shared/agents/providers';
import {
  type AgentRuntime,
  isWorkflowLaunchableRuntime,
  PROVIDER_DEFAULT_RUNTIME,
  providerForRuntime,
  runtimesWithCapability,
  type WorkflowLaunchableRuntime,
} from '../../../shared/agents/runtimes';
import type { AppConfig } from '../../../shared/types/config';
import type { ToolDetection } from '../../../shared/types/onboardingDetection';
import { PERMISSION_MODES } from '../../../shared/types/permissionMode';
import {
  QUICK_RUN_TYPE_KEY,
  resolveRunTypeLaunchDefaults,
  runTypeDefault,
} from '../../../shared/types/sessionDefaults';
import { toolQuery } from '../agentTools/agentTools';
import { reasonOf } from '../data/answers';
import { remembered } from '../data/remembered';
import { requests } from '../data/requests';
import { useValue } from '../data/store';
import { useSettings } from '../data/useSettings';
import type { MenuChoice } from '../overlays/ChoiceMenu';
import { AUTO } from '../sessions/agentChoices';
import type { SessionStart, Workplace } from './startSession';

type Choices = Omit<SessionStart, 'projectId'>;

const permissionSchema = z.enum(PERMISSION_MODES);

/** What the person last let an agent do. It counts until the settings say something else. */
const lastPermission = remembered(
  'startPermission',
  z.object({ mode: permissionSchema, insteadOf: permissionSchema }).optional(),
  undefined,
);

/** What a session starts with when the person changes nothing, and what they have changed for this one. */
export function useStartChoices(): [Choices, (change: Partial<Choices>) => void, forget: () => void] {
  const settings = useSettings();
  const [changes, setChanges] = useState<Partial<Choices>>({});
  const usual = usualChoices(settings);
  const last = useValue(lastPermission);
  const permissionMode = last?.insteadOf === usual.permissionMode ? last.mode : usual.permissionMode;
  const choices = { ...usual, permissionMode, ...changes };
  const change = (next: Partial<Choices>) => {
    setChanges((before) => ({ ...before, ...next }));
    const { permissionMode: mode } = next;
    if (mode) lastPermission.set({ mode, insteadOf: usual.permissionMode });
  };
  return [choices, change, () => setChanges({})];
}

export function usualChoices(settings: Partial<AppConfig> | undefined): Choices {
  const own = runTypeDefault(settings?.runTypeDefaults, QUICK_RUN_TYPE_KEY);
  const { model, permissionMode, agentRuntime } = resolveRunTypeLaunchDefaults(
    QUICK_RUN_TYPE_KEY,
    settings?.runTypeDefaults,
    {
      permissionMode: settings?.defaultAgentPermissionMode,
      model: settings?.defaultLaunchModel,
      agentRuntime: settings?.defaultAgentRuntime,
    },
  );
  // A chat, unless somebody has said that they want the agent's own terminal.
  const wantsTerminal = (own?.substrate ?? settings?.quickSessionDefaultSubstrate) === 'interactive';
  const mustBeTerminal = settings?.interactivePtyOnly === true;
  const claude = wantsTerminal || mustBeTerminal ? 'claude-interactive' : 'claude-sdk';
  const wanted = agentRuntime && !mustBeTerminal ? agentRuntime : claude;
  const runtime = isOn(settings, wanted) ? wanted : AVAILABLE.find((other) => isOn(settings, other));
  return {
    runtime: runtime ?? wanted,
    model: runtime === wanted ? model : AUTO, // it belongs to the other agent
    effort: isAnyEffortLevel(own?.reasoningEffort) ? own.reasoningEffort : AUTO,
    permissionMode,
    place: settings?.quickSessionWorktreeMode ?? 'worktree',
  };
}

const AVAILABLE = runtimesWithCapability('selectableInPickers');

function isOn(settings: Partial<AppConfig> | undefined, runtime: AgentRuntime): boolean {
  return workingProviders(settings)[providerForRuntime(runtime)];
}

/** Every agent that is switched on, as a chat and in its own terminal. One that is `chosen` is there in any case. */
export function useAgentChoices(
  ...chosen: readonly (string | null | undefined)[]
): readonly MenuChoice<AgentRuntime>[] {
  const settings = useSettings();
  const obstacleOf = useAgentObstacles();
  return AVAILABLE.flatMap((id) => {
    const name = AGENT_PROVIDER_LABELS[providerForRuntime(id)];
    const label = id.endsWith('-sdk') ? name : `${name} in its terminal`;
    if (isOn(settings, id))
      return [{ id, label, disabledBecause: settings?.demoMode ? undefined : obstacleOf(id) }];
    return chosen.includes(id)
      ? [{ id, label: `${label}, switched off`, disabledBecause: SWITCHED_OFF }]
      : [];
  });
}

const SWITCHED_OFF = 'The settings can switch it on again.';

/** The agents that can do a step of a workflow: those that need no terminal. */
export const useStepAgentChoices = (
  ...chosen: readonly (string | null | undefined)[]
): readonly MenuChoice<AgentRuntime>[] =>
  useAgentChoices(...chosen).filter(({ id }) => STRUCTURED.includes(id));

/** Those that can lead a run. */
export const useRunAgentChoices = (
  ...chosen: readonly (string | null | undefined)[]
): readonly MenuChoice<WorkflowLaunchableRuntime>[] =>
  useAgentChoices(...chosen).flatMap(({ id, ...choice }) =>
    isWorkflowLaunchableRuntime(id) ? [{ id, ...choice }] : [],
  );

const STRUCTURED: readonly AgentRuntime[] = Object.values(PROVIDER_DEFAULT_RUNTIME);

/** Answers why an agent cannot start here, for those that cannot. */
function useAgentObstacles(): (runtime: AgentRuntime) => string | undefined {
  const answers = useQueries({ queries: AGENT_PROVIDERS.map(toolQuery) });
  return (runtime) => {
    const { data, error } = answers[AGENT_PROVIDERS.indexOf(providerForRuntime(runtime))] ?? {};
    return error ? reasonOf(error) : data && whatIsMissing(data, runtime);
  };
}

function whatIsMissing({ runtime: tool }: ToolDetection, runtime: AgentRuntime): string | undefined {
  const willDo = runtime === 'codex-pty' && tool.version !== null; // on its own screen, any version
  if (tool.found || willDo) return undefined;
  const fault = tool.version ? 'Another version of it is needed.' : 'It was not found here.';
  return `${fault} Settings tell how to install it.`;
}

/** Where the agent may work: apart from the person's own files, or on them. */
export function useWorkplaces(projectId: number | undefined): readonly MenuChoice<Workplace>[] {
  const { data: branches = [] } = useQuery({
    queryKey: ['branches', projectId],
    queryFn: () => requests.projects.listBranches(projectId ?? 0),
    enabled: projectId !== undefined,
  });
  return [
    { id: 'worktree', label: 'A new worktree', about: 'Your own files stay as they are.' },
    { id: 'in-place', label: 'The project itself', about: 'It changes the files that you have open.' },
    ...branches
      .filter(({ isCurrent, hasWorktree }) => !isCurrent && !hasWorktree)
      .map(({ name }) => ({ id: `worktree:${name}` as const, label: `A worktree from ${name}` })),
  ];
}

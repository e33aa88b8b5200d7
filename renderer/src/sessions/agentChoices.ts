import { useQuery } from '@tanstack/react-query';
import { type EffortLevel, effortLevelsForProvider } from '../../../shared/agents/effort';
import { guardedModelByConcreteId, resolveModelAlias } from '../../../shared/agents/models';
import { AGENT_PROVIDER_LABELS, type AgentProvider } from '../../../shared/agents/providers';
import {
  isPermissionMode,
  PERMISSION_MODES,
  type PermissionMode,
} from '../../../shared/types/permissionMode';
import type { Session } from '../../../shared/types/session';
import { fromSubscription, mainProcess, queries } from '../data/mainProcess';
import { requests } from '../data/requests';
import { useLiveQuery } from '../data/useLiveQuery';
import { useSettings } from '../data/useSettings';
import type { MenuChoice } from '../overlays/ChoiceMenu';

interface PermissionInWords {
  label: string;
  about: string;
  /** What it asks the person about. */
  asksAbout: string;
}

const PERMISSIONS: Record<PermissionMode, PermissionInWords> = {
  default: {
    label: 'Ask first',
    about: 'Before it reads, changes or runs anything.',
    asksAbout: 'Everything',
  },
  acceptEdits: {
    label: 'Accept edits',
    about: 'It reads, and changes files in its worktree, by itself. Commands still ask.',
    asksAbout: 'Commands',
  },
  auto: {
    label: 'Auto',
    about: 'Only what looks risky asks.',
    asksAbout: 'Risky steps',
  },
  dontAsk: {
    label: "Don't ask",
    about: 'Claude leaves out what its own settings do not allow. Other agents do everything.',
    asksAbout: 'Nothing',
  },
};

/** What an agent may do by itself. */
export const PERMISSION_CHOICES: readonly MenuChoice<PermissionMode>[] = PERMISSION_MODES.map((id) => ({
  id,
  ...PERMISSIONS[id],
}));

/** The same, for whoever does not know these names yet. */
export const ASKS_ABOUT_CHOICES: readonly MenuChoice<PermissionMode>[] = PERMISSION_MODES.map((id) => {
  const { label, about, asksAbout } = PERMISSIONS[id];
  return { id, label: asksAbout, about: `${label}. ${about}` };
});

/** What the session's agents may do, or what they usually may where nobody has chosen. */
export function usePermissionMode({ agentPermissionMode }: Session): PermissionMode {
  const inherited = useSettings()?.defaultAgentPermissionMode ?? 'default';
  return isPermissionMode(agentPermissionMode) ? agentPermissionMode : inherited;
}

/** Leaves a choice to the agent. */
export const AUTO = 'auto';

const EFFORTS: Record<EffortLevel, string> = {
  none: 'None',
  off: 'Off',
  minimal: 'Minimal',
  low: 'Low',
  medium: 'Medium',
  high: 'High',
  xhigh: 'Very high',
  max: 'Highest',
};

/** Within a sentence: "very high". */
export const effortInWords = (effort: EffortLevel): string => EFFORTS[effort].toLowerCase();

/** How hard an agent may think. Empty for one that offers no choice. */
export function effortChoices(provider: AgentProvider): readonly MenuChoice<EffortLevel | typeof AUTO>[] {
  const levels = effortLevelsForProvider(provider).map((id) => ({ id, label: EFFORTS[id] }));
  return levels.length > 0 ? [{ id: AUTO, label: 'Usual' }, ...levels] : [];
}

/** Claude's own way to work harder than hard. It can only be chosen for a new session. */
export const ULTRACODE = 'ultracode';

const ULTRACODE_CHOICE = {
  id: ULTRACODE,
  label: 'Ultracode',
  about: 'Claude works in its terminal and splits the work among agents of its own. That costs more.',
} as const;

export type StartEffort = EffortLevel | typeof AUTO | typeof ULTRACODE;

export const startEffortChoices = (provider: AgentProvider): readonly MenuChoice<StartEffort>[] =>
  provider === 'claude' ? [...effortChoices(provider), ULTRACODE_CHOICE] : effortChoices(provider);

/** The models of an agent, with what it takes when nobody chooses. */
export function useModelChoices(provider: AgentProvider): readonly MenuChoice<string>[] {
  const { data: models } = useQuery({
    queryKey: ['models', provider],
    queryFn: async () => (await requests.models.getCatalog(provider)).models,
    staleTime: 60_000,
  });
  const whyWithdrawn = useWithdrawnModels();
  const listed = (models ?? []).map(({ id, label, description }) => ({
    id,
    label,
    about: description,
    disabledBecause: whyWithdrawn(id),
  }));
  const own = { id: AUTO, label: `${AGENT_PROVIDER_LABELS[provider]}'s own choice` };
  return listed.some(({ id }) => id === AUTO) ? listed : [own, ...listed];
}

/** Why an account no longer has a model, for the few that can be taken back. */
function useWithdrawnModels(): (model: string) => string | undefined {
  const { data: known } = useLiveQuery(
    queries.modelAvailability.get.queryOptions(),
    fromSubscription(mainProcess.modelAvailability.onChanged, undefined),
    (_, snapshot) => snapshot,
  );
  return (model) => {
    const guarded = guardedModelByConcreteId(resolveModelAlias(model));
    const isWithdrawn = guarded && known?.[guarded.concreteId]?.status === 'unavailable';
    return isWithdrawn ? 'Your account does not have it now.' : undefined;
  };
}

/*
 * Draws the row of menus with which a person sets model, effort, speed and permission for a chat.
 * The first three are read and written for the panel through useChatSetting, which reads a setting
 * again after writing it, so a menu shows what was stored and not what was clicked. Permission
 * belongs to the session and goes by its own hook and setter. Effort and speed appear only where
 * the agent's runtime supports them. The local Choice gives all the menus the same button, with a
 * full name for assistive technology and a shorter face where there is one.
 */
import { useQuery } from '@tanstack/react-query';
import { ChevronDown, Zap } from 'lucide-react';
import type { ReactNode } from 'react';
import type { EffortLevel } from '../../../shared/agents/effort';
import { AGENT_PROVIDER_LABELS } from '../../../shared/agents/providers';
import { runtimeSupportsEffort, runtimeSupportsFastMode } from '../../../shared/agents/runtimes';
import type { ToolPanel } from '../../../shared/types/panels';
import type { PermissionMode } from '../../../shared/types/permissionMode';
import type { Session } from '../../../shared/types/session';
import { Button } from '../components/basics/Button';
import { queryClient } from '../data/queryClient';
import { requests } from '../data/requests';
import { ChoiceList, type ChoiceListProps, type MenuChoice } from '../overlays/ChoiceMenu';
import { attempt } from '../overlays/toastMessages';
import { AUTO, effortChoices, PERMISSION_CHOICES, usePermissionMode } from '../sessions/agentChoices';
import { setPermissionMode } from '../sessions/sessionChanges';
import { useModels } from '../settings/modelChoices';
import { isAtWork } from './panelState';

/** Who answers, how hard it thinks and what it may do. They count from the next turn on. */
export function ChatChoices({ session, panel }: { session: Session; panel: ToolPanel }) {
  const { agentProvider: provider, agentRuntime } = session;
  const model = useChatSetting(panel.id, 'model', () => requests.claudePanels.getModel(panel.id));
  // A stored null means that no effort was chosen. It becomes AUTO here and turns back into null
  // when written, so the menu has an id to work with and AUTO itself is never stored.
  const effort = useChatSetting(
    panel.id,
    'effort',
    async () => (await requests.claudePanels.getEffort(panel.id)) ?? AUTO,
  );
  // Until the model has been read, AUTO stands in for it.
  const models = useModels(provider, model.value ?? AUTO);
  // An empty list hides the effort menu altogether.
  const efforts = runtimeSupportsEffort(agentRuntime) ? effortChoices(provider) : [];
  const permission = usePermissionMode(session);

  const name = AGENT_PROVIDER_LABELS[provider];
  // Stays false for AUTO and undefined for a model that is not in the list. In both cases the
  // button shows the agent's name alone.
  const modelName = model.value !== AUTO && models.find(({ id }) => id === model.value)?.label;
  return (
    <>
      <Choice
        label="Model"
        shown={modelName ? `${name} · ${modelName}` : name}
        choices={models}
        value={model.value ?? AUTO}
        onChange={(id) => model.change(() => requests.claudePanels.setModel(panel.id, id))}
      >
        {modelName && (
          <span>
            <span className="roomy">{name} · </span>
            {modelName}
          </span>
        )}
      </Choice>
      {efforts.length > 0 && (
        <Choice
          label="Effort"
          shown={`${efforts.find(({ id }) => id === effort.value)?.label ?? 'Usual'} effort`}
          choices={efforts}
          value={effort.value ?? AUTO}
          onChange={(id: EffortLevel | typeof AUTO) =>
            effort.change(() => requests.claudePanels.setEffort(panel.id, id === AUTO ? null : id))
          }
        />
      )}
      {runtimeSupportsFastMode(agentRuntime) && <FastMode panel={panel} />}
      <Choice<PermissionMode>
        label="Permission"
        shown={PERMISSION_CHOICES.find(({ id }) => id === permission)?.label ?? permission}
        choices={PERMISSION_CHOICES}
        value={permission}
        onChange={(mode) => void setPermissionMode(session.id, mode)}
      />
    </>
  );
}

/**
 * The menu works with ids that are strings, while the setting is a boolean. FastMode translates in
 * both directions.
 */
const SPEEDS = [
  { id: 'usual', label: 'Usual speed' },
  { id: 'fast', label: 'Fast', about: 'It answers sooner, and costs more.' },
] as const satisfies readonly MenuChoice<string>[];

/**
 * Joins two readings: whether the person wants fast mode, and whether the agent grants it at the
 * moment.
 */
function FastMode({ panel }: { panel: ToolPanel }) {
  const fastMode = useChatSetting(panel.id, 'fastMode', () => requests.claudePanels.getFastMode(panel.id));
  // Whether the agent is at work is part of the key, so the state is asked for again when a turn
  // begins and when it ends. It is not asked for while fast mode is off.
  const { data: report } = useQuery({
    // The agent tells with each turn.
    queryKey: ['fastModeState', panel.id, isAtWork(panel)],
    queryFn: () => requests.claudePanels.getFastModeState(panel.id),
    enabled: fastMode.value === true,
    // Keeps the previous report while the one for the new key is on its way. Otherwise "resting
    // for a while" would vanish for a moment at each change.
    placeholderData: (before) => before,
  });
  // The setting is checked again because a report from before can still be in the cache after fast
  // mode was switched off.
  const isResting = fastMode.value === true && report?.state === 'cooldown';
  return (
    <Choice<'usual' | 'fast'>
      label="Speed"
      shown={fastMode.value ? (isResting ? 'Fast, resting for a while' : 'Fast') : 'Usual speed'}
      choices={SPEEDS}
      value={fastMode.value ? 'fast' : 'usual'}
      onChange={(id) => fastMode.change(() => requests.claudePanels.setFastMode(panel.id, id === 'fast'))}
    >
      {!fastMode.value && <Zap aria-hidden />}
    </Choice>
  );
}

/**
 * Reads one setting of a panel and gives back its value with a way to change it. The value is
 * undefined until the first reading is done, so callers need a fallback. The name keeps settings
 * of the same panel apart in the cache.
 */
function useChatSetting<Value>(panelId: string, name: string, read: () => Promise<Value>) {
  const queryKey = ['chatSetting', panelId, name];
  const { data: value } = useQuery({ queryKey, queryFn: read });
  const change = (write: () => Promise<unknown>) =>
    void attempt(async () => {
      // The write must be finished before the key is invalidated, or the old value could be read
      // back. If it fails, the invalidation is skipped and the shown value stays.
      await write();
      await queryClient.invalidateQueries({ queryKey });
    });
  return { value, change };
}

interface ChoiceProps<Id extends string> extends Omit<ChoiceListProps<Id>, 'children'> {
  shown: string;
  /** The same in less room. */
  children?: ReactNode;
}

/**
 * Falls back to the full text when children is false, undefined or empty, so callers can pass a
 * condition directly. With fast mode on, for instance, the bolt is false and the button says
 * "Fast". The full name stays in the label and the tooltip either way.
 */
function Choice<Id extends string>({ shown, children, ...choice }: ChoiceProps<Id>) {
  const name = `${choice.label}: ${shown}`;
  return (
    <ChoiceList {...choice}>
      <Button look="bare" isSmall aria-label={name} title={name}>
        {children || shown} <ChevronDown aria-hidden />
      </Button>
    </ChoiceList>
  );
}

/** What a new session starts with, unless the person says something else there. */
import { type AgentRuntime, providerForRuntime } from '../../../../shared/agents/runtimes';
import { PERMISSION_MODES } from '../../../../shared/types/permissionMode';
import {
  DEFAULT_PERMISSION_MODE,
  QUICK_RUN_TYPE_KEY,
  type RunTypeDefault,
  runTypeDefault,
} from '../../../../shared/types/sessionDefaults';
import {
  DEFAULT_QUICK_SESSION_WORKTREE_MODE,
  QUICK_SESSION_WORKTREE_MODES,
} from '../../../../shared/types/worktreeMode';
import { changeLaunchDefaults, changeSettings } from '../../data/changeSettings';
import { useSettings } from '../../data/useSettings';
import { AUTO, effortChoices, PERMISSION_CHOICES } from '../../sessions/agentChoices';
import { useAgentChoices, usualChoices } from '../../starting/useStartChoices';
import { choice, choicesOf } from '../entries/choice';
import { type Held, member } from '../held';
import { useModels } from '../modelChoices';

/** What the start dialog begins with, and what it would begin with if nothing were chosen for sessions. */
function useStarts() {
  const settings = useSettings();
  // Leaving out runTypeDefaults lets usualChoices run a second time as if no kind of run had
  // choices of its own. The difference between the two results is what counts as changed. The
  // empty object keeps the destructuring from failing before the settings have loaded.
  const { runTypeDefaults: _ofSessions, ...others } = settings ?? {};
  return { now: usualChoices(settings), usual: usualChoices(others) };
}

/**
 * Writes under the key for quick sessions only, so the defaults of workflows are not addressed. A
 * null says that the field has no choice of its own.
 */
const saveOwn = (own: { [Name in keyof RunTypeDefault]: RunTypeDefault[Name] | null }) =>
  changeLaunchDefaults(QUICK_RUN_TYPE_KEY, own);

function useRuntime(): Held<AgentRuntime> {
  const { now, usual } = useStarts();
  return {
    value: now.runtime,
    usual: usual.runtime,
    save: async (runtime) => {
      // Model and effort are cleared together with every change of agent, because they were chosen
      // from the lists of the former agent's provider.
      await saveOwn({ agentRuntime: runtime ?? null, model: null, reasoningEffort: null });
      // Sessions that agents open ask for no runtime; for Claude's they look here.
      const isClaude = runtime === 'claude-sdk' || runtime === 'claude-interactive';
      // This setting knows only two values, so 'claude-interactive' becomes 'interactive'. The
      // same word results for agents other than Claude's, but the check below keeps it from being
      // written for them or when the choice is reset.
      const quickSessionDefaultSubstrate = runtime === 'claude-sdk' ? 'sdk' : 'interactive';
      if (isClaude) await changeSettings(() => ({ quickSessionDefaultSubstrate }));
    },
  };
}

function useModel(): Held<string> {
  const { now, usual } = useStarts();
  return { value: now.model, usual: usual.model, save: (model) => saveOwn({ model: model ?? null }) };
}

function useEffort(): Held<string> {
  // Effort is read from the own defaults alone, not through useStarts as agent and model are. With
  // nothing stored there it shows AUTO.
  const own = runTypeDefault(useSettings()?.runTypeDefaults, QUICK_RUN_TYPE_KEY);
  return {
    value: own?.reasoningEffort ?? AUTO,
    usual: AUTO,
    // AUTO itself is never stored. It becomes null, as a missing effort does, and null reads back
    // as AUTO.
    save: (effort) => saveOwn({ reasoningEffort: !effort || effort === AUTO ? null : effort }),
  };
}

/**
 * Follows the agent that is in force now, whether chosen here or inherited, so the lists of models
 * and efforts change along with it.
 */
const useProvider = () => providerForRuntime(useStarts().now.runtime);

export const sessionStart = [
  choice({
    id: 'start.agent',
    name: 'Agent',
    words: 'runtime terminal chat substrate provider',
    useHeld: useRuntime,
    useChoices: () => useAgentChoices(),
  }),
  choice({
    id: 'start.model',
    name: 'Model',
    useHeld: useModel,
    useChoices: ({ value }) => useModels(useProvider(), value),
  }),
  choice({
    id: 'start.effort',
    name: 'Effort',
    words: 'thinking reasoning',
    useHeld: useEffort,
    useChoices: () => {
      const choices = effortChoices(useProvider());
      // A provider without effort levels would leave the menu empty while the held value is AUTO.
      // The single entry gives that value something to match.
      return choices.length > 0 ? choices : [{ id: AUTO, label: 'Usual' }];
    },
  }),
  choice({
    id: 'defaultAgentPermissionMode',
    name: 'Permission',
    words: 'mode ask allow approval edits commands',
    useHeld: member('defaultAgentPermissionMode', DEFAULT_PERMISSION_MODE, PERMISSION_MODES),
    useChoices: () => PERMISSION_CHOICES,
  }),
  choice({
    id: 'quickSessionWorktreeMode',
    name: 'Works in',
    words: 'worktree checkout branch',
    useHeld: member(
      'quickSessionWorktreeMode',
      DEFAULT_QUICK_SESSION_WORKTREE_MODE,
      QUICK_SESSION_WORKTREE_MODES,
    ),
    useChoices: choicesOf({
      worktree: ['A new worktree', 'Your own files stay as they are.'],
      'in-place': ['The project itself', 'It changes the files that you have open.'],
    }),
  }),
];

/*
 * Lists the settings of the assistant: which agent and model answer, what is remembered overnight,
 * and what may be read. The agent comes first because the model depends on it: `useModel` and the
 * model's choices both read the runtime, so another agent changes what the model row shows.
 * Projects are kept as a list of exclusions, other folders as a list of permissions.
 */
import { normalizeAgentModelSelection } from '../../../../shared/agents/models';
import {
  ASSISTANT_CONTEXT_RETENTIONS,
  ASSISTANT_RUNTIMES,
  type AssistantRuntime,
  assistantRuntimeProvider,
  DEFAULT_ASSISTANT_CONTEXT_RETENTION,
  DEFAULT_ASSISTANT_RUNTIME,
} from '../../../../shared/types/agentThread';
import { Choice } from '../../components/basics/Choice';
import { useProjects } from '../../projects/projects';
import { AUTO } from '../../sessions/agentChoices';
import { choice, choicesOf } from '../entries/choice';
import { PickFolder } from '../entries/picking';
import { SettingRow, useEntry } from '../entries/SettingRow';
import { asLines, written } from '../entries/written';
import { type Held, member } from '../held';
import { useModels } from '../modelChoices';
import type { Setting, SettingsGroup } from '../setting';

/**
 * Shared by the agent row, `useModel` and the model's choices, so that they agree on one provider.
 */
const useRuntime = member('assistantRuntime', DEFAULT_ASSISTANT_RUNTIME, ASSISTANT_RUNTIMES);
const useStoredModel = member('assistantModel', '');
const useUsualClaudeModel = member('defaultModel', 'sonnet');

/** A model of another agent counts as none. */
function useModel(): Held<string> {
  // The runtime is what is stored; models belong to the provider behind it.
  const provider = assistantRuntimeProvider(useRuntime().value);
  const claudeModel = useUsualClaudeModel().value;
  const stored = useStoredModel();
  const usual = provider === 'claude' ? claudeModel : AUTO;
  // The spread keeps `save` of the stored model, so a pick is written there. A stored model that
  // does not fit the provider is replaced for display, not erased: it shows the usual one, which
  // is the default Claude model for Claude and `AUTO` for others.
  return { ...stored, value: normalizeAgentModelSelection(provider, stored.value) ?? usual, usual };
}

/**
 * Holds the paths that are shut out, so a project that is new to the list can be read until
 * someone unticks it.
 */
const useExcluded = member('assistantExcludedProjectPaths', []);

const seenProjects: Setting = {
  id: 'assistantExcludedProjectPaths',
  name: 'Projects that it may read',
  words: 'exclude private',
  Entry: () => {
    const excluded = useExcluded();
    const { save, row } = useEntry(excluded, () => 'all');
    const projects = useProjects() ?? [];
    // Ticked means readable, which is the reverse of what is stored. With `/a` excluded, unticking
    // `/b` saves `/a` and `/b`, and ticking `/a` then leaves `/b`. Excluded paths that match no
    // listed project are kept, since only the given path is removed.
    const show = (path: string, isSeen: boolean) =>
      save(isSeen ? excluded.value.filter((other) => other !== path) : [...excluded.value, path]);
    return (
      <SettingRow of={seenProjects} {...row} isTall>
        <div className="entry">
          {projects.map(({ id, name, path }) => (
            <Choice
              key={id}
              isPicked={!excluded.value.includes(path)}
              onChange={(isSeen) => void show(path, isSeen)}
            >
              {name}
            </Choice>
          ))}
          {projects.length === 0 && <span className="dim">There are none yet.</span>}
        </div>
      </SettingRow>
    );
  },
};

export const assistant: SettingsGroup = {
  id: 'assistant',
  name: 'Assistant',
  sections: [
    {
      title: 'Who answers',
      settings: [
        choice<AssistantRuntime>({
          id: 'assistantRuntime',
          name: 'Agent',
          useHeld: useRuntime,
          useChoices: choicesOf({ 'claude-sdk': 'Claude', 'codex-sdk': 'Codex' }),
        }),
        choice({
          id: 'assistantModel',
          name: 'Model',
          useHeld: useModel,
          // Does without the held value that `choice` passes in and reads the hooks itself,
          // because the choices need the provider as well as the model.
          useChoices: () => useModels(assistantRuntimeProvider(useRuntime().value), useModel().value),
        }),
        choice({
          id: 'assistantContextRetention',
          name: 'The next day it remembers',
          words: 'context retention compact clear',
          useHeld: member(
            'assistantContextRetention',
            DEFAULT_ASSISTANT_CONTEXT_RETENTION,
            ASSISTANT_CONTEXT_RETENTIONS,
          ),
          useChoices: choicesOf({
            'clear-daily': ['Nothing', 'Each day begins afresh. What was said stays readable.'],
            'compact-daily': ['A summary', 'Written at the end of each day.'],
            'auto-compact': ['As much as fits', 'It sums up only when it runs out of room.'],
          }),
        }),
      ],
    },
    {
      title: 'What it may read',
      isBeside: true,
      settings: [
        seenProjects,
        written({
          id: 'assistantFolderAccess',
          name: 'Other folders',
          about: 'One a line.',
          isLong: true,
          useHeld: member('assistantFolderAccess', []),
          ...asLines,
          Beside: PickFolder,
        }),
      ],
    },
  ],
};

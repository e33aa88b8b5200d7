/*
 * Describes the Workflows page as plain data: sections that hold setting records built by `choice`
 * and `written`. Each record joins a `useHeld` hook, which reads the stored value and saves a new
 * one, to the choices or text conversion that its row offers. Nothing is read from the settings
 * file when the module loads; that happens when a row calls its hook. The usual values come from
 * the shared constants, apart from the few written out here and the sprint caps, whose usual
 * values `memberOf` takes from its own blocks.
 */
import type { AgentRuntime } from '../../../../shared/agents/runtimes';
import { DEFAULT_ARTIFACT_COMMIT_DIR } from '../../../../shared/types/artifacts';
import {
  CLI_SUBSTRATES,
  DEFAULT_SUBSTRATE,
  EXECUTION_MODELS,
  FAN_OUT_DISPATCHES,
  INTERACTIVE_FAN_OUT_DISPATCH_DEFAULT,
} from '../../../../shared/types/executionModel';
import { DEFAULT_WORKFLOW_MODEL } from '../../../../shared/types/sessionDefaults';
import { SPRINT_MAX_TASKS_MAX, SPRINT_MAX_TASKS_MIN } from '../../../../shared/types/sprintBatch';
import { useRunAgentChoices } from '../../starting/useStartChoices';
import { choice, choicesOf } from '../entries/choice';
import { asNumber, asText, written } from '../entries/written';
import { member, memberOf } from '../held';
import { useModels } from '../modelChoices';
import type { SettingsGroup } from '../setting';
import { singleWorkflows } from './workflowStarts';

/**
 * Both sprint caps spread this one conversion into their records, so they accept the same range
 * and object in the same words. With limits of 1 and 50, typing 12 is saved while 51 is refused.
 */
const asTaskCount = asNumber(SPRINT_MAX_TASKS_MIN, SPRINT_MAX_TASKS_MAX);

/**
 * Where a third argument is passed to `member`, a stored value outside that list counts as not
 * set: a hand-written `both` for `defaultExecutionModel` shows as `programmatic`. The ids with a
 * dot name a member inside a block, and saving one cap keeps the other one in that block.
 */
export const workflows: SettingsGroup = {
  id: 'workflows',
  name: 'Workflows',
  sections: [
    {
      title: 'Runs start with',
      about: 'Sessions without a choice of their own take agent and model from here, too.',
      settings: [
        choice<AgentRuntime>({
          id: 'defaultAgentRuntime',
          name: 'Agent',
          words: 'runtime provider',
          useHeld: member('defaultAgentRuntime', 'claude-sdk'),
          useChoices: ({ value, usual }) => useRunAgentChoices(value, usual),
        }),
        choice({
          id: 'defaultLaunchModel',
          name: 'Model',
          useHeld: member('defaultLaunchModel', DEFAULT_WORKFLOW_MODEL),
          // The list is asked for `claude` whichever agent is chosen above. `member` has no list
          // of allowed values here, so any stored text counts, and `useModels` adds a chosen model
          // that the list lacks.
          useChoices: ({ value }) => useModels('claude', value),
        }),
        choice({
          id: 'defaultExecutionModel',
          name: 'Steps are led by',
          words: 'execution model programmatic orchestrated',
          useHeld: member('defaultExecutionModel', 'programmatic', EXECUTION_MODELS),
          useChoices: choicesOf({
            programmatic: ['Halvoran', 'It starts a fresh agent for each step.'],
            orchestrated: ['One agent', 'It reads the steps and goes through them itself.'],
          }),
        }),
        choice({
          id: 'defaultSubstrate',
          name: 'Claude works in',
          words: 'substrate terminal',
          useHeld: member('defaultSubstrate', DEFAULT_SUBSTRATE, CLI_SUBSTRATES),
          useChoices: choicesOf({
            sdk: 'A chat',
            interactive: ['Its terminal', 'One agent then leads all steps.'],
          }),
        }),
        choice({
          id: 'fanOutDispatch',
          name: 'In its terminal, lanes are worked by',
          words: 'fan out dispatch sprint',
          useHeld: member('fanOutDispatch', INTERACTIVE_FAN_OUT_DISPATCH_DEFAULT, FAN_OUT_DISPATCHES),
          useChoices: choicesOf({
            workflow: ['Prepared scripts', 'Each task goes through the same stages.'],
            prose: ['The agent as it sees fit', 'It hands out the stages in its own words.'],
          }),
        }),
      ],
    },
    singleWorkflows,
    {
      title: 'Most tasks in one sprint',
      isBeside: true,
      settings: [
        written({
          id: 'sprintMaxTasks.sdk',
          name: 'With agents in chats',
          words: 'sprint maximum tasks cap',
          width: 9,
          useHeld: memberOf('sprintMaxTasks', 'sdk'),
          ...asTaskCount,
        }),
        written({
          id: 'sprintMaxTasks.interactive',
          name: 'With an agent in its terminal',
          words: 'sprint maximum tasks cap',
          width: 9,
          useHeld: memberOf('sprintMaxTasks', 'interactive'),
          ...asTaskCount,
        }),
      ],
    },
    {
      title: 'Documents',
      isBeside: true,
      settings: [
        written({
          id: 'artifactCommitDir',
          name: 'Kept in this folder of the project',
          words: 'artifacts commit directory',
          useHeld: member('artifactCommitDir', DEFAULT_ARTIFACT_COMMIT_DIR),
          toText: asText.toText,
          // The first half of the pattern refuses a start with a slash, a backslash, `~` or a
          // drive such as `C:`. The second half refuses `..` as a whole path segment, so
          // `docs/../x` is refused while `docs/a..b` passes. The trimmed text serves the test
          // alone; `asText` gets what was typed.
          fromText: (text) =>
            /^([\\/~]|\w:)|(^|[\\/])\.\.([\\/]|$)/.test(text.trim())
              ? { objection: 'Name a folder inside the project, such as docs/designs.' }
              : asText.fromText(text),
        }),
      ],
    },
  ],
};

/*
 * Lets each workflow of the current project start its runs with an agent and a model of its own.
 * The list of workflows gives one row each, and a row reads the launch defaults stored under its
 * workflow's key and writes changes back to the same key. The agent decides which models are
 * offered, so changing it also clears the model.
 */
import { ArrowRight } from 'lucide-react';
import { type AgentRuntime, providerForRuntime } from '../../../../shared/agents/runtimes';
import { runTypeDefault, workflowRunTypeKey } from '../../../../shared/types/sessionDefaults';
import type { Workflow } from '../../../../shared/types/workflowRows';
import { Button } from '../../components/basics/Button';
import { Placeholder } from '../../components/states/Placeholder';
import { changeLaunchDefaults } from '../../data/changeSettings';
import { useSettings } from '../../data/useSettings';
import { goTo } from '../../frame/journey';
import { ChoiceMenu } from '../../overlays/ChoiceMenu';
import { attempt } from '../../overlays/toastMessages';
import { useCurrentProject } from '../../projects/projects';
import { useRunAgentChoices } from '../../starting/useStartChoices';
import { nameOf } from '../../workflows/names';
import { useWorkflows } from '../../workflows/workflowsData';
import { SettingRow } from '../entries/SettingRow';
import { useModels } from '../modelChoices';
import type { Setting, SettingsSection } from '../setting';

/**
 * Serves twice: as the id of the whole setting and as the start of each row's id, so workflow 7
 * gets the row "workflowStarts.7".
 */
const id = 'workflowStarts';

/** What the runs of one workflow start with. */
const workflowStarts: Setting = {
  id,
  name: 'Agent and model of one workflow',
  words: 'runtime provider launch defaults',
  Entry: () => {
    const project = useCurrentProject();
    return project ? (
      <Starts projectId={project.id} />
    ) : (
      <p className="dim">They come with the first project.</p>
    );
  },
};

export const singleWorkflows: SettingsSection = {
  title: 'Single workflows start with',
  settings: [workflowStarts],
  Head: () => (
    <Button look="bare" isSmall icon={ArrowRight} onClick={() => goTo({ view: 'workflows' })}>
      Change their steps
    </Button>
  ),
};

function Starts({ projectId }: { projectId: number }) {
  const query = useWorkflows(projectId);
  if (!query.data) return <Placeholder what="The workflows" query={query} />;
  // Archived workflows get no row. Each of the others is a component of its own, because a row
  // calls hooks and their number would otherwise change with the list.
  return query.data
    .filter(({ archived_at }) => archived_at === null)
    .map((workflow) => <Start key={workflow.id} workflow={workflow} />);
}

/** Leaves it to what all runs start with. */
const AS_ALL = '';

function Start({ workflow }: { workflow: Workflow }) {
  const settings = useSettings();
  const key = workflowRunTypeKey(workflow.id);
  // Nothing may be stored for this workflow, or the settings may not have loaded. The empty object
  // then leaves all three undefined, and both menus show what all runs use.
  const { agentRuntime, substrate, model } = runTypeDefault(settings?.runTypeDefaults, key) ?? {};
  // Claude's terminal can be stored in two ways: as its own runtime, or as 'claude-sdk' with the
  // substrate 'interactive'. Both are shown as 'claude-interactive', so the menu does not name the
  // chat for a run that starts in the terminal.
  const runtime =
    agentRuntime === 'claude-sdk' && substrate === 'interactive' ? 'claude-interactive' : agentRuntime;
  const agents = useRunAgentChoices(runtime);
  // The models need a provider even where the workflow has no agent of its own. The default agent
  // of the settings stands in then, and 'claude-sdk' where that is missing too.
  const models = useModels(
    providerForRuntime(runtime ?? settings?.defaultAgentRuntime ?? 'claude-sdk'),
    model ?? AS_ALL,
  );
  // The promise is dropped on purpose with void, as the menus do not wait for it; attempt is there
  // to deal with a failure.
  const change = (own: Parameters<typeof changeLaunchDefaults>[1]) =>
    void attempt(() => changeLaunchDefaults(key, own));

  // Agent, substrate and model are written together so that no old value is left beside a new
  // agent. Choosing 'claude-interactive' writes that runtime with the substrate 'interactive' and
  // no model; an agent that is not Claude's gets null for the substrate.
  const chooseAgent = (chosen: AgentRuntime | typeof AS_ALL) =>
    change({
      agentRuntime: chosen || null,
      // Claude's terminal is a runtime of its own, but a launch goes by this.
      substrate: chosen === 'claude-sdk' ? 'sdk' : chosen === 'claude-interactive' ? 'interactive' : null,
      model: null,
    });
  // The entry for the model of all runs is put in front here, so one with the same id is filtered
  // out of the models. Otherwise two entries would answer to the same value.
  return (
    <SettingRow of={{ id: `${id}.${workflow.id}`, name: nameOf(workflow) }}>
      <ChoiceMenu
        label={`${nameOf(workflow)}: agent`}
        choices={[{ id: AS_ALL, label: 'Agent of all runs' }, ...agents]}
        value={runtime ?? AS_ALL}
        onChange={chooseAgent}
      />
      <ChoiceMenu
        label={`${nameOf(workflow)}: model`}
        choices={[
          { id: AS_ALL, label: 'Model of all runs' },
          ...models.filter((choice) => choice.id !== AS_ALL),
        ]}
        value={model ?? AS_ALL}
        onChange={(chosen) => change({ model: chosen || null })}
      />
    </SettingRow>
  );
}

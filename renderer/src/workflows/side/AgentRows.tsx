/*
 * Shows and edits which agent does a step, and the runtime, model, effort and extra prompt text of
 * that agent. The settings lie in agentConfigs under the agent's key, not in the step, so steps
 * with the same agent share them. RuntimeChoice and ModelChoices hand up partial configs;
 * AgentRows turns each into a whole new definition with configureAgent and passes it to onChange.
 * The routed definition is only read, to see whether a provider chosen for the whole workflow
 * takes the place of the agent's own.
 */
import { isAgentModelAlias } from '../../../../shared/agents/models';
import { AGENT_PROVIDER_LABELS } from '../../../../shared/agents/providers';
import {
  type AgentRuntime,
  providerForRuntime,
  RUNTIME_CAPABILITIES,
  runtimeSupportsEffort,
} from '../../../../shared/agents/runtimes';
import type { AgentEntry } from '../../../../shared/types/agentCatalogue';
import type { WorkflowAgentConfig, WorkflowDefinition } from '../../../../shared/types/workflows';
import { nameOf } from '../../agents/groups';
import { Button } from '../../components/basics/Button';
import { TextArea } from '../../components/basics/Field';
import { Segments } from '../../components/basics/Segments';
import { goTo } from '../../frame/journey';
import { ChoiceMenu } from '../../overlays/ChoiceMenu';
import { AUTO, effortChoices } from '../../sessions/agentChoices';
import { useModels } from '../../settings/modelChoices';
import { useStepAgentChoices } from '../../starting/useStartChoices';
import { configureAgent } from '../definition/edits';
import { SideRow } from './SideRow';

interface AgentRowsProps {
  agentKey: string;
  agents: readonly AgentEntry[];
  refusal: string | undefined;
  definition: WorkflowDefinition;
  /** The definition with the providers that are chosen for the whole workflow, where they are. */
  routed: WorkflowDefinition | undefined;
  onChooseAgent: (agentKey: string) => void;
  onChange: (definition: WorkflowDefinition) => void;
}

/** Who does a step, and on what. */
export function AgentRows(props: AgentRowsProps) {
  const { agentKey, agents, refusal, definition, routed, onChooseAgent, onChange } = props;
  // An agent without an entry counts as one with nothing set, so every choice below falls back to
  // its default.
  const config = definition.agentConfigs?.[agentKey] ?? {};
  // When this is set, the runtime is shown as plain text and cannot be chosen here. Edits still
  // start from definition, so the provider in routed is not written into it.
  const routedTo = routed?.agentConfigs?.[agentKey]?.runtime;
  // Callers pass only the fields that they alter. Emptied text and the automatic choices arrive as
  // undefined.
  const configure = (change: WorkflowAgentConfig) => onChange(configureAgent(definition, agentKey, change));
  // A step may name an agent that is not in the catalogue. Its key is then added in front of the
  // choices, so the menu can still show the current value, and the button that opens the agent is
  // left out.
  const isKnown = agents.some((agent) => agent.agentKey === agentKey);
  const choices = agents.map((agent) => ({ id: agent.agentKey, label: nameOf(agent), about: agent.role }));
  return (
    <>
      <SideRow label="Agent" refusal={refusal}>
        <span className="row-x">
          {isKnown && (
            <Button look="bare" isSmall onClick={() => goTo({ view: 'agents', tab: agentKey })}>
              Open
            </Button>
          )}
          <ChoiceMenu
            label="Agent"
            choices={isKnown ? choices : [{ id: agentKey, label: nameOf({ agentKey }) }, ...choices]}
            value={agentKey}
            onChange={onChooseAgent}
          />
        </span>
      </SideRow>
      <SideRow label="Runs on">
        {routedTo ? (
          <span className="mid">{AGENT_PROVIDER_LABELS[providerForRuntime(routedTo)]}, as chosen above</span>
        ) : (
          <RuntimeChoice runtime={config.runtime} onChoose={configure} />
        )}
      </SideRow>
      {/* Codex then gets what corresponds to it. */}
      <SideRow label={routedTo === 'codex-sdk' ? 'As strong as' : 'Model'}>
        <ModelChoices config={config} onChange={configure} />
      </SideRow>
      {config.promptAddendum !== undefined && (
        <>
          <h3 className="h4">Told besides, in this workflow</h3>
          <TextArea
            label="Told besides, in this workflow"
            value={config.promptAddendum}
            onChange={({ currentTarget }) => configure({ promptAddendum: currentTarget.value || undefined })}
          />
        </>
      )}
    </>
  );
}

/**
 * An option needs an id, so a runtime that is not set is shown under this one and turned back into
 * undefined when it is chosen.
 */
const ANY = 'any';

interface RuntimeChoiceProps {
  runtime: AgentRuntime | undefined;
  onChoose: (change: WorkflowAgentConfig) => void;
}

function RuntimeChoice({ runtime, onChoose }: RuntimeChoiceProps) {
  // Runtimes that cannot be used now are hidden, except the one already set: without it the
  // control would have no option for its current value.
  const found = useStepAgentChoices(runtime).filter(
    ({ id, disabledBecause }) => disabledBecause === undefined || id === runtime,
  );
  return (
    <Segments<AgentRuntime | typeof ANY>
      label="Runs on"
      options={[{ id: ANY, label: <span title="Whatever the run uses">Any</span> }, ...found]}
      value={runtime ?? ANY}
      onChange={(id) =>
        onChoose({
          runtime: id === ANY ? undefined : id,
          // They belong to the provider that it ran on.
          model: undefined,
          providerModel: undefined,
          codexModel: undefined,
          effort: undefined,
        })
      }
    />
  );
}

interface ModelChoicesProps {
  config: WorkflowAgentConfig;
  onChange: (change: WorkflowAgentConfig) => void;
}

function ModelChoices({ config, onChange }: ModelChoicesProps) {
  // A config without a runtime is handled as claude-sdk, which decides the list of models, the
  // field they are saved in and the efforts.
  const { runtime = 'claude-sdk', model, providerModel, codexModel, effort } = config;
  const provider = providerForRuntime(runtime);
  // Decides which field holds the model: model for runtimes with aliases, otherwise providerModel.
  const isByAlias = RUNTIME_CAPABILITIES[runtime].hasModelAliases;
  // codexModel is read only when providerModel is not set. With neither, the menu stands on AUTO.
  const chosen = (isByAlias ? model : (providerModel ?? codexModel)) ?? AUTO;
  const all = useModels(provider, chosen);
  // A definition keeps such a model by the name that follows its newest release.
  const models = isByAlias
    ? [{ id: AUTO, label: 'As the run' }, ...all.filter(({ id }) => isAgentModelAlias(id))]
    : all;
  // An empty list hides the effort menu altogether.
  const efforts = runtimeSupportsEffort(runtime) ? effortChoices(provider) : [];
  return (
    <span className="row-x">
      <ChoiceMenu
        label="Model"
        choices={models}
        value={chosen}
        onChange={(id) => {
          // AUTO is saved as no name at all. In the case without aliases, codexModel is cleared in
          // the same change; otherwise a choice of AUTO would leave providerModel unset and bring
          // the old codexModel back through the fallback above.
          const name = id === AUTO ? undefined : id;
          onChange(
            isByAlias
              ? { model: isAgentModelAlias(name) ? name : undefined }
              : { providerModel: name, codexModel: undefined },
          );
        }}
      />
      {efforts.length > 0 && (
        <ChoiceMenu
          label="Effort"
          choices={efforts.map(({ id, label }) => ({ id, label: `${label} effort` }))}
          value={effort ?? AUTO}
          onChange={(id) => onChange({ effort: id === AUTO ? undefined : id })}
        />
      )}
    </span>
  );
}

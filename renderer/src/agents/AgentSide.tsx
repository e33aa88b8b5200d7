/*
 * Lets the person choose an agent's runtime, model, tools and tool servers, and shows which
 * workflows use it. Nothing is kept here: each part reads the draft and reports only the fields it
 * changes through `onChange`, and the owner of the draft merges them. The lists of tools and
 * servers are rebuilt in a fixed order at each change, because drafts are compared as text.
 */
import { useQuery } from '@tanstack/react-query';
import { CLI_TOOLS, type CliTool } from '../../../shared/agents/cliTools';
import { isAgentModelAlias } from '../../../shared/agents/models';
import { type AgentRuntime, providerForRuntime, RUNTIME_CAPABILITIES } from '../../../shared/agents/runtimes';
import type { AgentUsage } from '../../../shared/types/agentCatalogue';
import { Choice } from '../components/basics/Choice';
import { Switch } from '../components/basics/Switch';
import { queries } from '../data/mainProcess';
import { ChoiceMenu } from '../overlays/ChoiceMenu';
import { AUTO, useModelChoices } from '../sessions/agentChoices';
import { useStepAgentChoices } from '../starting/useStartChoices';
import type { AgentDraft } from './draft';
import { keyInWords } from './groups';

interface AgentSideProps {
  draft: AgentDraft;
  usage: AgentUsage;
  /**
   * Takes only the changed fields; those left out keep their value, while null is a value of its
   * own and means no fixed choice.
   */
  onChange: (change: Partial<AgentDraft>) => void;
}

/** On what an agent runs, and what it may use. */
export function AgentSide({ draft, usage, onChange }: AgentSideProps) {
  return (
    <aside className="side" aria-label="How it runs">
      <h2 className="h4">Runs on</h2>
      <RunsOn draft={draft} onChange={onChange} />
      <h2 className="h4">May use</h2>
      <Tools draft={draft} onChange={onChange} />
      <ToolServers draft={draft} onChange={onChange} />
      <h2 className="h4">Works in</h2>
      <p className="mid">
        {usage.usedBy.length > 0 ? usage.usedBy.map(keyInWords).join(', ') : 'No workflow yet.'}
      </p>
    </aside>
  );
}

type PartProps = Omit<AgentSideProps, 'usage'>;

/**
 * The model sits in one of two fields: `model` for runtimes with aliases, `providerModel` for the
 * others. The menu shows whichever is filled, `model` first, and AUTO when both are null.
 */
function RunsOn({ draft: { runtime, model, providerModel }, onChange }: PartProps) {
  const agents = useStepAgentChoices(runtime);
  // Both model fields are emptied along with the runtime, since a model chosen for one runtime
  // need not exist on another.
  const choose = (chosen: AgentRuntime | null) =>
    onChange({ runtime: chosen, model: null, providerModel: null });
  return (
    <>
      <div className="lp">
        <Choice kind="radio" name="runtime" isPicked={runtime === null} onChange={() => choose(null)}>
          Whatever the run uses
        </Choice>
      </div>
      {agents.map(({ id, label, disabledBecause }) => (
        <div key={id} className="lp">
          <Choice
            kind="radio"
            name="runtime"
            isPicked={runtime === id}
            isDisabled={disabledBecause !== undefined}
            onChange={() => choose(id)}
          >
            {label}
          </Choice>
          {disabledBecause && <span className="dim">cannot start</span>}
          {runtime === id && (
            <ModelMenu runtime={id} model={model ?? providerModel ?? AUTO} onChange={onChange} />
          )}
        </div>
      ))}
    </>
  );
}

interface ModelMenuProps {
  runtime: AgentRuntime;
  model: string;
  onChange: AgentSideProps['onChange'];
}

/**
 * Stands only under the runtime that is picked, so it deals with one runtime at a time.
 */
function ModelMenu({ runtime, model, onChange }: ModelMenuProps) {
  const isByAlias = RUNTIME_CAPABILITIES[runtime].hasModelAliases;
  // Models are listed by provider and not by runtime, hence the step through providerForRuntime.
  const models = useModelChoices(providerForRuntime(runtime));
  return (
    <ChoiceMenu
      label="Model"
      // An agent keeps such a model by the name that follows its newest release.
      choices={isByAlias ? models.filter(({ id }) => id === AUTO || isAgentModelAlias(id)) : models}
      value={model}
      onChange={(chosen) => {
        // AUTO exists only in the menu. The draft holds null for it, which RunsOn turns back into
        // AUTO.
        const id = chosen === AUTO ? null : chosen;
        // Only the field that belongs to this kind of runtime is written. It must match the test
        // that filtered the choices, or an alias would land among the full model names.
        onChange(isByAlias ? { model: id } : { providerModel: id });
      }}
    />
  );
}

/**
 * The order here is the order of the boxes. The Record type demands a name for each CliTool, so a
 * new tool without one does not compile.
 */
const TOOL_NAMES: Record<CliTool, string> = {
  Read: 'Read files',
  Glob: 'Find files',
  Grep: 'Search in files',
  Bash: 'Run commands',
  Edit: 'Edit files',
  Write: 'Write new files',
  WebSearch: 'Search the web',
  WebFetch: 'Open web pages',
};

/**
 * Each tick builds the whole list anew from CLI_TOOLS: with Read, Grep and Glob picked, ticking
 * Bash gives those four in catalogue order, wherever Bash stands. A name that CLI_TOOLS does not
 * have drops out at the first change.
 */
function Tools({ draft: { tools }, onChange }: PartProps) {
  // In the order of the catalogue, so that ticking one twice changes nothing.
  const withTool = (tool: CliTool, isPicked: boolean) =>
    CLI_TOOLS.filter((one) => (one === tool ? isPicked : tools.includes(one)));
  return (
    <div className="tools">
      {Object.entries(TOOL_NAMES).map(([tool, name]) => (
        <Choice
          key={tool}
          isPicked={tools.includes(tool)}
          onChange={(isPicked) => onChange({ tools: withTool(tool as CliTool, isPicked) })}
        >
          {name}
        </Choice>
      ))}
    </div>
  );
}

function ToolServers({ draft: { enabledMcps }, onChange }: PartProps) {
  // Until the list has arrived it counts as empty, and only the servers the agent already has are
  // shown.
  const { data: known = [] } = useQuery(queries.mcps.list.queryOptions());
  // Servers that are switched on but no longer listed stay in view, so that they can be switched
  // off. With "a" and "b" known and "b" and "c" enabled, the names are a, b, c; switching "a" on
  // then stores all three in that order.
  const names = [...new Set([...known.map(({ name }) => name), ...enabledMcps])];
  // Without any server the heading is left out too.
  if (names.length === 0) return null;
  return (
    <>
      <h2 className="h4">Tool servers</h2>
      {names.map((name) => (
        <div key={name} className="lp">
          <span className="cut">{name}</span>
          <Switch
            label={name}
            isOn={enabledMcps.includes(name)}
            onChange={(isOn) =>
              onChange({
                enabledMcps: names.filter((one) => (one === name ? isOn : enabledMcps.includes(one))),
              })
            }
          />
        </div>
      ))}
    </>
  );
}

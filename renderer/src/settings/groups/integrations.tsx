/*
 * Builds the page for agents and everything they connect to. Tool servers and plugins are read
 * through queries and only listed, with a hint on how to add more in Claude Code, while the paths
 * at the end are ordinary written settings with a picker beside them. The remaining sections take
 * their entries from neighbouring modules, and the button above the agents starts a new search for
 * their tools.
 */
import { useQuery } from '@tanstack/react-query';
import { RefreshCw } from 'lucide-react';
import { useState } from 'react';
import { AGENT_PROVIDERS } from '../../../../shared/agents/providers';
import { lookAgain } from '../../agentTools/agentTools';
import { Button } from '../../components/basics/Button';
import { Line } from '../../components/basics/Line';
import { Placeholder } from '../../components/states/Placeholder';
import { queries } from '../../data/mainProcess';
import { attempt } from '../../overlays/toastMessages';
import { trackers } from '../../trackers/trackerSettings';
import { PickFile, PickFolder } from '../entries/picking';
import { asLines, asText, written } from '../entries/written';
import { member } from '../held';
import type { Setting, SettingsGroup } from '../setting';
import { agentTool } from './AgentRow';
import { machines } from './machines';
import { sessionStart } from './sessionStart';

/**
 * Shows what is configured without offering to change it, so it has an Entry of its own instead of
 * a held value.
 */
const toolServers: Setting = {
  id: 'toolServers',
  name: 'Tool servers',
  words: 'mcp',
  Entry: () => {
    const servers = useQuery(queries.mcps.list.queryOptions());
    // Without data the query itself goes to the placeholder, so the code below can rely on having
    // an array. An empty array counts as data and leads to "There are none."
    if (!servers.data) return <Placeholder what="The tool servers" query={servers} />;
    // The key joins project path and name, because two projects can each configure a server of the
    // same name. The scope is shown only for a server without a project path.
    return (
      <>
        {servers.data.map(({ name, scope, projectPath, target }) => (
          <Line key={`${projectPath} ${name}`} mark="done" label="Configured" meta={projectPath ?? scope}>
            <b>{name}</b> <span className="dim">{target}</span>
          </Line>
        ))}
        <p className="dim">
          {servers.data.length === 0 && 'There are none. '}
          Add them with <code>claude mcp add</code>. Each session can leave some out.
        </p>
      </>
    );
  },
};

const plugins: Setting = {
  id: 'plugins',
  name: 'Plugins',
  words: 'claude marketplace extensions',
  Entry: () => {
    const installed = useQuery(queries.plugins.list.queryOptions());
    // As with the tool servers, an empty list passes this check and only a missing one stops here.
    if (!installed.data) return <Placeholder what="The plugins" query={installed} />;
    // One plugin can be installed for several projects, so its id alone would not be a unique key.
    // A plugin that is switched off stays in the list, marked as idle and over.
    return (
      <>
        {installed.data.map(({ id, name, marketplace, version, enabled, projectPath }) => (
          <Line
            key={`${projectPath} ${id}`}
            mark={enabled ? 'done' : 'idle'}
            label={enabled ? 'On' : 'Off'}
            isOver={!enabled}
            meta={marketplace}
          >
            <b>{name}</b> <span className="dim">{version}</span>
          </Line>
        ))}
        <p className="dim">
          {installed.data.length === 0 && 'There are none. '}
          Add them in Claude Code with <code>/plugin</code>. Each session can choose its own.
        </p>
      </>
    );
  },
};

function LookAgain() {
  const [isLooking, setLooking] = useState(false);
  // The flag goes up before the wait and comes down after it, so the button is disabled while the
  // search runs and a second click cannot start another beside it. Bringing it down depends on
  // attempt resolving even when lookAgain fails.
  const look = async () => {
    setLooking(true);
    await attempt(lookAgain);
    setLooking(false);
  };
  return (
    <Button
      look="bare"
      isSmall
      icon={RefreshCw}
      disabledBecause={isLooking ? 'It is looking.' : undefined}
      onClick={() => look()}
    >
      Look again
    </Button>
  );
}

/**
 * The agent rows are made by mapping over AGENT_PROVIDERS, so a provider added to that list gets
 * its row without a change here. The trackers and machines entries are complete sections, placed
 * as they are.
 */
export const integrations: SettingsGroup = {
  id: 'integrations',
  name: 'Agents and integrations',
  sections: [
    { title: 'Agents on this computer', Head: LookAgain, settings: AGENT_PROVIDERS.map(agentTool) },
    { title: 'New sessions start with', isBeside: true, settings: sessionStart },
    trackers,
    { title: 'Tool servers of Claude Code', settings: [toolServers] },
    { title: 'Plugins of Claude Code', settings: [plugins] },
    machines,
    {
      title: 'Where tools are found',
      isBeside: true,
      settings: [
        written({
          id: 'claudeExecutablePath',
          name: 'Claude Code',
          about: 'Only where it is not on your PATH.',
          words: 'executable path binary',
          useHeld: member('claudeExecutablePath', ''),
          ...asText,
          Beside: PickFile,
        }),
        written({
          id: 'additionalPaths',
          name: 'Additional paths',
          about: 'Folders with programs that agents need, one a line.',
          words: 'PATH executables',
          isLong: true,
          useHeld: member('additionalPaths', []),
          ...asLines,
          Beside: PickFolder,
        }),
      ],
    },
  ],
};

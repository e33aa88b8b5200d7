/*
 * Shows what runs for the open project as one section of the Machines screen. Running reads the
 * snapshot and passes it down, so the ports in the heading and the table below come from the same
 * reading. Processes has it sorted by useRunning, draws a Group for each group, and closes the
 * table with a row for each other instance.
 */
import type { SystemSnapshot } from '../../../../shared/types/systemSnapshot';
import { Mark } from '../../components/basics/Mark';
import { Bones } from '../../components/states/Bones';
import { Placeholder } from '../../components/states/Placeholder';
import { useCurrentProject } from '../../projects/projects';
import { inProcesses } from '../processes';
import type { MachinesSection } from '../sections';
import { useSystemSnapshot } from '../useSystemSnapshot';
import { Group } from './Group';
import { Ports } from './Ports';
import { useRunning } from './useRunning';

/** The processes of the open project, by whom they work for. */
export const running: MachinesSection = {
  id: 'running',
  // Looking up the project out here means that Running is mounted only when there is one, and its
  // hooks get a real id.
  Section: () => {
    const project = useCurrentProject();
    return project ? <Running project={project} /> : null;
  },
};

function Running({ project }: { project: { id: number; name: string } }) {
  // The ports show as soon as there is data, even while the status is "starting" and the body
  // still draws Bones.
  const query = useSystemSnapshot(project.id);
  return (
    <section aria-label={`Running for ${project.name}`}>
      <header className="row-x">
        <h2 className="h4">
          Running for {project.name} <span className="grow">on this computer</span>
        </h2>
        <span className="grow" />
        {query.data && <Ports ports={query.data.ports.tcp} />}
      </header>
      {!query.data ? (
        <Placeholder what="What runs here" query={query} />
      ) : query.data.status === 'starting' ? (
        <Bones />
      ) : (
        <Processes projectId={project.id} snapshot={query.data} />
      )}
    </section>
  );
}

function Processes({ projectId, snapshot }: { projectId: number; snapshot: SystemSnapshot }) {
  const { groups, others } = useRunning(projectId, snapshot);
  // A snapshot full of processes can still end here: groupProcesses leaves out orphans and other
  // projects' processes, and strays without a session are not counted.
  if (groups.length + others.length === 0) {
    return <p className="dim">Nothing runs for it now. Agents, terminals and scripts show here.</p>;
  }
  // A table may hold several tbody elements, so each group brings its own and the columns stay
  // aligned. Every row has to fill the five columns of the head.
  return (
    <table className="tbl processes">
      <thead>
        <tr>
          <th>Who</th>
          <td />
          <th className="num" title="Of one processor, on average since each process started">
            CPU on average
          </th>
          <th className="num">Memory</th>
          <td />
        </tr>
      </thead>
      {groups.map((group) => (
        <Group key={group.key} projectId={projectId} group={group} machineBytes={snapshot.memoryBytes} />
      ))}
      <tbody>
        {others.map((count, index) => (
          // Nothing tells one from the other.
          <tr key={`${index}`} className="starter">
            <td colSpan={5}>
              <Mark kind="idle" label="Elsewhere" />
              <b>Another Halvoran</b> <span className="dim">{inProcesses(count)}, to be ended there</span>
            </td>
          </tr>
        ))}
      </tbody>
    </table>
  );
}

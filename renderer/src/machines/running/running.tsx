import { Bones } from '../../components/states/Bones';
import { Placeholder } from '../../components/states/Placeholder';
import { useCurrentProject } from '../../projects/projects';
import type { MachinesSection } from '../sections';
import { useSystemSnapshot } from '../useSystemSnapshot';
import { Ports } from './Ports';

/** The processes of the open project, by whom they work for. */
export const running: MachinesSection = {
  id: 'running',
  Section: () => {
    const project = useCurrentProject();
    return project ? <Running project={project} /> : null;
  },
};

function Running({ project }: { project: { id: number; name: string } }) {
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
      ) : (
        query.data.status === 'starting' && <Bones />
      )}
    </section>
  );
}

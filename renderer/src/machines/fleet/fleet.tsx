/*
 * Shows the workers of the OMP fleet in a table and, where commands are possible and a project is
 * open, the form that starts another one. The snapshot is polled while this part of the page is
 * visible, and an error is turned into lines of text. A missing registry is kept apart from one
 * that cannot be read: the first is passed over in silence, the second is explained.
 */
import { useQuery } from '@tanstack/react-query';
import { useContext } from 'react';
import { workingProviders } from '../../../../shared/agents/providers';
import { type FleetView, NO_REGISTRY, type RegistryFailure } from '../../../../shared/types/omp';
import { Ago } from '../../components/basics/Ago';
import { counted } from '../../components/words';
import { reasonOf, refusalOf } from '../../data/answers';
import { queries } from '../../data/mainProcess';
import { PaceContext } from '../../data/store';
import { useSettings } from '../../data/useSettings';
import { useCurrentProject } from '../../projects/projects';
import type { MachinesSection } from '../sections';
import { WorkerStart } from './WorkerStart';

/** The workers that OMP herds by itself. Shown to whoever uses OMP and has a fleet. */
export const fleet: MachinesSection = {
  id: 'fleet',
  // `Fleet` is a component of its own so that its queries start only when OMP is among the working
  // providers.
  Section: () => (workingProviders(useSettings()).omp ? <Fleet /> : null),
};

const READ_AGAIN_MS = 5000;

function Fleet() {
  // Turning `enabled` off also stops the polling, while the data read last stays available.
  const isVisible = useContext(PaceContext) === 'frame';
  // With no retries an error shows at once, and the next poll serves as the next try.
  const { data, error } = useQuery({
    ...queries.omp.fleetSnapshot.queryOptions(),
    enabled: isVisible,
    refetchInterval: READ_AGAIN_MS,
    retry: false,
  });
  const { data: canCommand } = useQuery(queries.omp.canCommand.queryOptions());
  const project = useCurrentProject();
  // Undefined when the error carries no structured refusal; its plain reason is used then.
  const failure = error && (refusalOf<RegistryFailure>(error) as RegistryFailure | undefined);
  const errors = failure ? errorsOf(failure) : error ? [reasonOf(error)] : [];
  const hasRegistry = !errors.includes(NO_REGISTRY);
  // If commands are impossible and the only news is NO_REGISTRY, nothing is shown. If commands are
  // possible, the section shows even without a registry, with just its heading and the form. Any
  // other error shows with its reasons in both cases.
  if (!canCommand && !(hasRegistry && (data || error))) return null;
  return (
    <section aria-label="OMP's fleet">
      <h2 className="h4">
        OMP's fleet {data && <span className="grow">{counted(data.snapshot.totalWorkers, 'worker')}</span>}
      </h2>
      {error && hasRegistry && (
        <>
          <p>Its list of workers cannot be read, so none is shown.</p>
          <ul className="dim">
            {errors.map((reason) => (
              <li key={reason}>{reason}</li>
            ))}
          </ul>
        </>
      )}
      {!error && data && data.snapshot.workers.length > 0 && <Workers workers={data.snapshot.workers} />}
      {canCommand && project && <WorkerStart projectId={project.id} />}
    </section>
  );
}

/**
 * A malformed registry brings its own list of errors; otherwise the unknown version is the one
 * thing to tell.
 */
function errorsOf(failure: RegistryFailure): string[] {
  return failure.reason === 'malformed'
    ? failure.errors
    : [`It has the form ${failure.version}, which this Halvoran does not know yet.`];
}

function Workers({ workers }: Pick<FleetView, 'workers'>) {
  return (
    <table className="tbl">
      <thead>
        <tr>
          <th>Worker</th>
          <th>Model</th>
          <th>State</th>
          <th className="num">Last seen</th>
        </tr>
      </thead>
      <tbody>
        {workers.map(({ id, label, model, status, lastSeenAt }) => {
          // Text that is no date parses to NaN, and the cell stays empty.
          const seenAt = Date.parse(lastSeenAt);
          return (
            <tr key={id}>
              <td>{label}</td>
              <td className="dim">{model}</td>
              <td>{status}</td>
              <td className="num">{Number.isNaN(seenAt) ? '' : <Ago then={seenAt} />}</td>
            </tr>
          );
        })}
      </tbody>
    </table>
  );
}

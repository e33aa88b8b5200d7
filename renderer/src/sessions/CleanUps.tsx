/*
 * Lists the clean-ups that go on after sessions are dismissed, and the failed ones until the
 * person puts them away. Progress comes from one query that repeats while something is active.
 * Which failures were read is kept beside the components, so it outlives their unmounting but not
 * a reload of the page.
 */
import { useQuery } from '@tanstack/react-query';
import { X } from 'lucide-react';
import type { ArchiveTask } from '../../../shared/types/archiveProgress';
import { Button } from '../components/basics/Button';
import { Line } from '../components/basics/Line';
import { queries } from '../data/mainProcess';
import { queryClient } from '../data/queryClient';
import { useValue, Value } from '../data/store';
import { goTo } from '../frame/journey';

const progressQuery = queries.sessions.getArchiveProgress.queryOptions();

/** Nobody tells of it, so it is asked for as long as something is cleaned up. */
const LOOK_AGAIN_MS = 1000;

/**
 * Asks at once, which also sets the polling going again after it has stopped at zero active tasks.
 */
export const lookAtCleanUps = (): Promise<void> =>
  queryClient.invalidateQueries({ queryKey: progressQuery.queryKey });

/** Whose failure the person has read. */
const putAway = new Value<ReadonlySet<number>>(new Set());

/** What is still done for sessions that are dismissed, and what could not be done. */
export function CleanUps() {
  const { data } = useQuery({
    ...progressQuery,
    // Each answer decides whether there is a next look: an activeCount of 2 asks again after a
    // second, 0 or no data ends it.
    refetchInterval: ({ state }) => (state.data?.activeCount ? LOOK_AGAIN_MS : false),
  });
  const read = useValue(putAway);
  // Putting away hides a failure by its id and changes nothing about the task itself.
  const shown = data?.tasks.filter(({ id, status }) => status !== 'completed' && !read.has(id)) ?? [];
  if (shown.length === 0) return null;
  return (
    <div className="clean-ups" role="status">
      {shown.map((task) =>
        task.status === 'failed' ? (
          <FailedCleanUp key={task.id} task={task} />
        ) : (
          <Line key={task.id} mark="run">
            Cleaning up after “{task.sessionName}”
          </Line>
        ),
      )}
    </div>
  );
}

function FailedCleanUp({ task: { id, sessionName, error } }: { task: ArchiveTask }) {
  return (
    <div>
      <Line mark="fail" isCalm>
        Something is left of “{sessionName}”
      </Line>
      {error && <p title={error}>{error}</p>}
      <div className="row-x">
        <Button isSmall onClick={() => goTo({ view: 'machines' })}>
          Left over
        </Button>
        <Button
          look="bare"
          isSmall
          icon={X}
          aria-label="Put it away"
          onClick={() => putAway.update((read) => new Set(read).add(id))}
        />
      </div>
    </div>
  );
}

/*
 * Lists what is left over in a project and lets the person pick what to end and delete. The rows
 * come from the system snapshot and the strays that `useRunning` finds; ticks are kept as
 * departures from a default. The button turns them into a selection, and `Reaping` then takes its
 * place to ask and to carry it out. Changing a tick drops that selection and brings the button
 * back.
 */
import { useState } from 'react';
import type { ReapSelection } from '../../../../shared/types/reaping';
import type { SystemSnapshot } from '../../../../shared/types/systemSnapshot';
import { Button } from '../../components/basics/Button';
import { Choice } from '../../components/basics/Choice';
import { Reaping } from '../Reaping';
import { useRunning } from '../running/useRunning';
import { useSystemSnapshot } from '../useSystemSnapshot';
import { findLeftovers, type Leftover } from './leftovers';

/** What nobody uses any more, ready to be cleared away at once. */
export function LeftOver({ projectId }: { projectId: number }) {
  const { data } = useSystemSnapshot(projectId);
  return (
    <aside className="side" aria-label="Left over">
      <h2 className="h4">Left over</h2>
      {data?.status === 'ready' && <Leftovers projectId={projectId} snapshot={data} />}
    </aside>
  );
}

/**
 * Apart from `LeftOver` so that its hooks run only with a snapshot that is ready.
 */
function Leftovers({ projectId, snapshot }: { projectId: number; snapshot: SystemSnapshot }) {
  const leftovers = findLeftovers(snapshot, useRunning(projectId, snapshot).strays);
  /** Those that the person has ticked or unticked, against what is usual. */
  const [turned, setTurned] = useState<ReadonlySet<string>>(new Set());
  const [selection, setSelection] = useState<ReapSelection>();
  // Unused things start ticked and strays unticked, and being in `turned` flips either. An
  // untouched stray gives true === false, so it is not picked; an untouched unused thing gives
  // false === false, so it is.
  const isPicked = ({ key, isStray }: Leftover) => isStray === turned.has(key);
  const picked = leftovers.filter(isPicked);
  const turn = (key: string) => {
    // A question already on screen is about the former ticks, so it must not stay open to be
    // confirmed.
    setSelection(undefined);
    // Builds a new set each time, because React would take the same object for no change.
    setTurned(
      (before) => new Set(before.has(key) ? [...before].filter((one) => one !== key) : [...before, key]),
    );
  };
  // While each row shown stands at its default, the general request goes out; one departure is
  // enough to name the picked processes and worktrees instead. Keys of rows that have since
  // vanished stay in `turned` but do not count.
  const select = (): ReapSelection =>
    leftovers.some(({ key }) => turned.has(key))
      ? {
          kind: 'row',
          pids: picked.flatMap(({ pids }) => pids),
          worktreePaths: picked.flatMap(({ worktreePath }) => worktreePath ?? []),
        }
      : { kind: 'reap-all-stale' };

  // Stands after the hooks, which must run even when there is nothing to list.
  if (leftovers.length === 0) {
    return <p className="dim">Nothing. What a crash leaves running, and worktrees of nobody, show here.</p>;
  }
  const unused = leftovers.filter(({ isStray }) => !isStray);
  const strays = leftovers.filter(({ isStray }) => isStray);
  const toRow = (leftover: Leftover) => (
    <div key={leftover.key} className="lp">
      <Choice isPicked={isPicked(leftover)} onChange={() => turn(leftover.key)}>
        <span className="cut">{leftover.name}</span>
      </Choice>
      <span className="dim">{leftover.size}</span>
    </div>
  );
  return (
    <>
      {unused.length > 0 && <p className="mid">Nobody uses these any more.</p>}
      {unused.map(toRow)}
      {strays.length > 0 && (
        <p className="mid">These were left running, perhaps on purpose. They go on until you end them.</p>
      )}
      {strays.map(toRow)}
      {selection ? (
        <Reaping projectId={projectId} selection={selection} onClose={() => setSelection(undefined)} />
      ) : (
        <Button
          className="end-all"
          disabledBecause={picked.length === 0 ? 'Tick what should go.' : undefined}
          onClick={() => setSelection(select())}
        >
          End and delete
        </Button>
      )}
    </>
  );
}

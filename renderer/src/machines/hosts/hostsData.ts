/*
 * Keeps the machines, their status and their running checks current through subscriptions to the
 * main process. List and status are queries tied to the same change event; progress is gathered by
 * `addProgress` in one value of the module, so it outlasts the components that read it.
 */
import { useEffect } from 'react';
import type { PreflightProgressEvent } from '../../../../shared/types/hosts';
import { fromSubscription, mainProcess, queries } from '../../data/mainProcess';
import { useValue, Value } from '../../data/store';
import { useLiveQuery } from '../../data/useLiveQuery';
import type { ChecksUnderWay } from './shownChecks';

export const useHosts = () =>
  useLiveQuery(queries.hosts.list.queryOptions(), fromSubscription(mainProcess.hosts.onChanged, undefined));

export const useHostsStatus = () =>
  useLiveQuery(queries.hosts.status.queryOptions(), fromSubscription(mainProcess.hosts.onChanged, undefined));

const underWay = new Value<Readonly<Record<string, ChecksUnderWay>>>({});

/** The checks of each machine since the page was opened, as they come in. */
export function useChecksUnderWay(): Readonly<Record<string, ChecksUnderWay>> {
  // Each component that calls this subscribes for itself and writes to the same value, so one
  // caller at a time is enough.
  useEffect(
    () =>
      fromSubscription(
        mainProcess.hosts.onPreflightProgress,
        undefined,
      )({ onStarted: () => {}, onEvent: addProgress }),
    [],
  );
  return useValue(underWay);
}

function addProgress({ hostId, check, done }: PreflightProgressEvent): void {
  underWay.update((all) => {
    const before = all[hostId];
    // After a finished run, an event that is not `done` begins a new list, so old and new checks
    // do not mix. A closing event keeps what has been gathered, whether or not it brings a check.
    const checks = before && (!before.isDone || done) ? before.checks : [];
    return { ...all, [hostId]: { checks: check ? [...checks, check] : checks, isDone: done } };
  });
}

/*
 * Shows the latest log lines of one synced project, with a choice of project when there are
 * several. Projects count as synced when they have a remote id, and the same list decides whether
 * the section is shown at all.
 */
import { useState } from 'react';
import { Line } from '../../components/basics/Line';
import { Segments } from '../../components/basics/Segments';
import { dayOrTime } from '../../components/time';
import { useSync, useSyncLog } from './cloudData';
import { logLineInWords } from './inWords';

const SHOWN = 12;

const useSynced = () => useSync()?.projects.filter(({ remoteProjectId }) => remoteProjectId !== null) ?? [];

export const useHasSynced = (): boolean => useSynced().length > 0;

/** What the sync did lately, the newest first. */
export function SyncNews() {
  const synced = useSynced();
  const [chosen, setChosen] = useState<string>();
  // Falls back to the first project when none is chosen yet, or when the chosen one is no longer
  // synced.
  const open = synced.find(({ projectId }) => String(projectId) === chosen) ?? synced[0];
  if (!open) return null;
  return (
    <>
      {synced.length > 1 && (
        <Segments
          label="Project"
          options={synced.map(({ projectId, name }) => ({ id: String(projectId), label: name }))}
          value={String(open.projectId)}
          onChange={setChosen}
        />
      )}
      <Log projectId={open.projectId} />
    </>
  );
}

function Log({ projectId }: { projectId: number }) {
  // A line that becomes null is dropped, since flatMap adds nothing for an empty array. This
  // happens before the cut to SHOWN, so dropped lines take no places.
  const lines = useSyncLog(projectId).flatMap((line) => logLineInWords(line) ?? []);
  if (lines.length === 0) return <p className="dim">Nothing out of the ordinary.</p>;
  return lines
    .toReversed()
    .slice(0, SHOWN)
    .map(({ at, text }, index) => (
      <Line key={index} meta={dayOrTime(at)}>
        {text}
      </Line>
    ));
}

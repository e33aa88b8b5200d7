/*
 * Shows a run by itself, with a tab for the run and further tabs for its documents. The open tab
 * is read from the place and changed by going to a new place, so no state is kept here.
 */
import type { WorkflowRunRow } from '../../../shared/types/workflowRows';
import { useRunDocuments } from '../documents/documentsData';
import { useDocumentTabs } from '../documents/documentTabs';
import { goTo } from '../frame/journey';
import type { Place } from '../frame/place';
import { TabbedSheets } from '../frame/TabbedSheets';
import { RUN_TAB } from './place';
import { RunHead } from './RunHead';
import { RunSheet } from './RunSheet';
import { useRun } from './runsData';

/** A run outside its session, with what it has left to read. */
export function PastRun({ runId, place }: { runId: string; place: Place }) {
  const { data: run } = useRun(runId);
  // The tabs need a loaded run for their document hooks, so they sit in a component of their own.
  // Until then the sheet stands alone and works from the id.
  return run ? <RunWithDocuments run={run} place={place} /> : <RunSheet runId={runId} />;
}

function RunWithDocuments({ run, place }: { run: WorkflowRunRow; place: Place }) {
  const documents = useDocumentTabs(useRunDocuments(run.id, run.project_id), {
    projectId: run.project_id,
    head: <RunHead run={run} />,
  });
  // The run goes first because an unknown or missing tab in the place falls back to the first one.
  // Document tabs may still be undefined, and then the run's tab is the only one.
  const tabs = [{ id: RUN_TAB, name: 'Run', sheet: <RunSheet runId={run.id} /> }, ...(documents ?? [])];
  return (
    <TabbedSheets
      label="Run"
      tabs={tabs}
      open={tabs.find(({ id }) => id === place.tab) ?? tabs[0]}
      onOpen={(tab) => goTo({ ...place, tab })}
    />
  );
}

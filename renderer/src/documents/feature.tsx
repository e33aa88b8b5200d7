/**
 * What runs leave for people to read: specs, architectures, critiques, plans and prototypes, each in a tab of its session.
 *
 * Start with DocumentSheet.tsx: one document, with the decision it is about at its foot.
 *   kinds/  how each kind is drawn
 *   notes/  what the person writes in the margin of a text, and how it is sent
 */
import type { Feature } from '../features';
import { RUN_TAB } from '../runs/place';
import { SessionHead } from '../sessions/SessionHead';
import { useSessionDocuments } from './documentsData';
import { useDocumentTabs } from './documentTabs';
import './documents.css';

export const feature: Feature = {
  useSessionTabs: (session) =>
    useDocumentTabs(useSessionDocuments(session), {
      projectId: session.projectId,
      head: <SessionHead session={session} />,
      isAbout: ({ place, tab }, { runId }) =>
        runId === session.runId && place.item === session.id && tab === RUN_TAB,
    }),
};

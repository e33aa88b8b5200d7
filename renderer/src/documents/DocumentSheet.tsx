import { useContext, useEffect } from 'react';
import type { Session } from '../../../shared/types/session';
import { AskFoot } from '../asks/AskFoot';
import { useAsks } from '../asks/useAsks';
import { PaceContext } from '../data/store';
import { Sheet } from '../frame/Sheet';
import { RUN_TAB } from '../runs/place';
import { SessionHead } from '../sessions/SessionHead';
import { DocumentContent } from './DocumentContent';
import type { RunDocument } from './documentsData';
import { noteSeen } from './seenDocuments';

/** One document and, as long as its run waits for a decision, the answers below it. */
export function DocumentSheet({ document, session }: { document: RunDocument; session: Session }) {
  const { artifacts, runId } = document;
  const isVisible = useContext(PaceContext) === 'frame';
  useEffect(() => {
    if (isVisible) noteSeen(artifacts);
  }, [isVisible, artifacts]);
  const gate = useAsks().waiting.find(
    ({ place, tab, isOfScreen }) =>
      isOfScreen && runId === session.runId && place.item === session.id && tab === RUN_TAB,
  );
  return (
    <Sheet head={<SessionHead session={session} />} foot={gate && <AskFoot ask={gate} />}>
      <DocumentContent document={document} projectId={session.projectId} />
    </Sheet>
  );
}

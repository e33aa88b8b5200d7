/*
 * Frames one document as a sheet and puts the answers to a fitting ask at its foot. While the
 * sheet is in view, its artifacts are noted as seen.
 */
import { type ReactNode, useContext, useEffect } from 'react';
import { AskFoot } from '../asks/AskFoot';
import type { Ask } from '../asks/ask';
import { useAsks } from '../asks/useAsks';
import { PaceContext } from '../data/store';
import { Sheet } from '../frame/Sheet';
import { DocumentContent } from './DocumentContent';
import type { RunDocument } from './documentsData';
import { noteSeen } from './seenDocuments';

interface DocumentSheetProps {
  document: RunDocument;
  projectId: number;
  head: ReactNode;
  isAbout: (ask: Ask) => boolean;
}

/** One document and, as long as its run waits for a decision, the answers below it. */
export function DocumentSheet({ document, projectId, head, isAbout }: DocumentSheetProps) {
  const { artifacts } = document;
  const isVisible = useContext(PaceContext) === 'frame';
  // Runs again when the artifacts change, so one that arrives while the sheet is open is noted
  // too.
  useEffect(() => {
    if (isVisible) noteSeen(artifacts);
  }, [isVisible, artifacts]);
  // The first match wins; without one the sheet has no foot.
  const gate = useAsks().waiting.find((ask) => ask.isOfScreen && isAbout(ask));
  return (
    <Sheet head={head} foot={gate && <AskFoot ask={gate} />}>
      <DocumentContent document={document} projectId={projectId} />
    </Sheet>
  );
}

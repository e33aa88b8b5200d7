/**
 * What runs leave for people to read: specs, architectures, critiques, plans and prototypes, each in a tab of its session.
 *
 * Start with DocumentSheet.tsx: one document, with the decision it is about at its foot.
 *   kinds/  how each kind is drawn
 */
import { Archive } from 'lucide-react';
import type { Action } from '../actions/action';
import { mainProcess } from '../data/mainProcess';
import { useValue } from '../data/store';
import type { Feature } from '../features';
import type { SheetTab } from '../frame/TabbedSheets';
import { attempt, showToast } from '../overlays/toastMessages';
import { DocumentSheet } from './DocumentSheet';
import { type RunDocument, useSessionDocuments } from './documentsData';
import { hasSeen, seenDocuments } from './seenDocuments';
import './documents.css';

export const feature: Feature = {
  useSessionTabs: (session) => {
    const documents = useSessionDocuments(session);
    const seen = useValue(seenDocuments);
    return documents?.map(
      (document): SheetTab => ({
        id: document.id,
        name: document.name,
        isUnseen: document.artifacts.some((artifact) => artifact.isNew && !hasSeen(seen, artifact)),
        menu: [keepAction(document)],
        sheet: <DocumentSheet document={document} session={session} />,
      }),
    );
  },
};

const keepAction = ({ name, artifacts }: RunDocument): Action => ({
  id: 'documents.keep',
  label: 'Keep in the project',
  icon: Archive,
  disabledBecause: () => (artifacts.every(({ committed }) => committed) ? 'It is kept there.' : undefined),
  run: () =>
    attempt(async () => {
      for (const { id: artifactId, committed } of artifacts) {
        if (!committed) await mainProcess.artifacts.commit.mutate({ artifactId });
      }
      showToast({ text: `“${name}” is now part of the project. It stays when the run is gone.` });
    }),
});

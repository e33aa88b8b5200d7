/*
 * Turns documents into tabs, each with its sheet, its menu and a sign for what is unseen. Seen
 * artifacts come from a shared store, so the signs follow it. Documents that take design feedback
 * also offer to go on designing, and keepAction, which is exported for use elsewhere, commits
 * artifacts to the project.
 */
import { Archive } from 'lucide-react';
import type { ReactNode } from 'react';
import type { Artifact } from '../../../shared/types/artifacts';
import { isDesignFeedbackAtype } from '../../../shared/types/feedback';
import type { Action } from '../actions/action';
import type { Ask } from '../asks/ask';
import { mainProcess } from '../data/mainProcess';
import { useValue } from '../data/store';
import { redesignAction } from '../design/startDesign';
import { later } from '../frame/later';
import type { SheetTab } from '../frame/TabbedSheets';
import { attempt, showToast } from '../overlays/toastMessages';
import type { RunDocument } from './documentsData';
import { hasSeen, seenDocuments } from './seenDocuments';

interface Surroundings {
  projectId: number;
  /** Of every sheet. */
  head: ReactNode;
  /** Tells whether an ask is about this document. */
  isAbout?: (ask: Ask, document: RunDocument) => boolean;
}

const DocumentSheet = later(() => import('./DocumentSheet'), 'DocumentSheet');

/** Each document as a tab. */
export function useDocumentTabs(
  documents: readonly RunDocument[] | undefined,
  { projectId, head, isAbout }: Surroundings,
): readonly SheetTab[] | undefined {
  const seen = useValue(seenDocuments);
  // Undefined stays undefined, so the caller can tell unknown documents from an empty list.
  return documents?.map((document) => ({
    id: document.id,
    name: document.name,
    isUnseen: document.artifacts.some((artifact) => artifact.isNew && !hasSeen(seen, artifact)),
    menu: [
      keepAction(document),
      ...(isDesignFeedbackAtype(document.atype) ? [redesignAction(document.runId, projectId)] : []),
    ],
    sheet: (
      <DocumentSheet
        document={document}
        projectId={projectId}
        head={head}
        isAbout={(ask) => isAbout?.(ask, document) ?? false}
      />
    ),
  }));
}

/** Copies what a run has made into the project. */
export const keepAction = ({
  name,
  artifacts,
}: {
  name: string;
  artifacts: readonly Pick<Artifact, 'id' | 'committed'>[];
}): Action => ({
  id: 'documents.keep',
  label: 'Keep in the project',
  icon: Archive,
  // One uncommitted artifact is enough to keep the action open. An empty list counts as kept,
  // since every holds for no elements.
  disabledBecause: () => (artifacts.every(({ committed }) => committed) ? 'It is kept there.' : undefined),
  run: () =>
    attempt(async () => {
      // One after the other: if a commit fails, the rest are not tried and the toast does not
      // appear, but the earlier ones stay committed. Of three artifacts with the first already
      // committed, two are sent.
      for (const { id: artifactId, committed } of artifacts) {
        if (!committed) await mainProcess.artifacts.commit.mutate({ artifactId });
      }
      showToast({ text: `“${name}” is now part of the project. It stays when the run is gone.` });
    }),
});

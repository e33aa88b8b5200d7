import { DOCUMENT_FEEDBACK_ATYPES, type FeedbackComment } from '../../../../shared/types/feedback';
import { fromSubscription, mainProcess } from '../../data/mainProcess';
import { useLiveQuery } from '../../data/useLiveQuery';
import type { GateNotes } from '../../inbox/asks/gateAsk';
import type { NotedDocument } from './notesData';

const { feedback } = mainProcess;

/** By run: what the person can send along when it asks for a decision. */
export const useGateNotes = (
  projectId: number,
  runIds: readonly string[],
): ReadonlyMap<string, GateNotes> | undefined =>
  useLiveQuery(
    {
      queryKey: ['gateNotes', projectId, ...runIds],
      queryFn: async () => new Map(await Promise.all(runIds.map(readGateNotes))),
    },
    runIds.length > 0 ? fromSubscription(feedback.onFeedbackChanged, { projectId }) : undefined,
  ).data;

async function readGateNotes(runId: string): Promise<[runId: string, GateNotes]> {
  const { comments, batches } = await feedback.list.query({ runId });
  const drafts = comments
    .filter(({ status }) => status === 'draft')
    .flatMap((draft) => documentOf(draft) ?? []);
  const isRevising = batches.some(({ status }) => status === 'pending');
  return [runId, { unsentCount: drafts.length, isRevising, send: () => sendNotes(drafts) }];
}

/** Each text is revised by itself. */
async function sendNotes(noted: readonly NotedDocument[]): Promise<void> {
  const documents = new Map(noted.map((document) => [`${document.atype}:${document.sourceRef}`, document]));
  for (const document of documents.values()) await feedback.send.mutate(document);
}

/** Undefined for a prototype: what is said about it goes to those who design it. */
function documentOf({ runId, atype, sourceRef }: FeedbackComment): NotedDocument | undefined {
  const known = DOCUMENT_FEEDBACK_ATYPES.find((other) => other === atype);
  return known && { runId, atype: known, sourceRef };
}

/*
 * Holds everything that a report needs while it is written, and sends or copies it. The three
 * texts are drafts that outlive the dialog, whereas the email, the two choices and the key live
 * only as long as the component that calls the hook. Details are read anew for the place in
 * question, and both ways out do nothing until they are there. Sending goes through useSending,
 * which supplies the refusal and the state of being under way that the dialog shows.
 */
import { useQuery } from '@tanstack/react-query';
import { useState } from 'react';
import type { BugReportResult } from '../../../shared/types/bugReport';
import { requests } from '../data/requests';
import { settleDraft, useDraft } from '../data/useDraft';
import { attempt, showToast } from '../overlays/toastMessages';
import { useSending } from '../overlays/useSending';
import { reportInWords } from './reportInWords';

/** A report while it is being written. Its words survive closing it, until they were sent. */
export function useBugReport(place: string | null, onSent: () => void) {
  const details = useReportDetails(place);
  const [whatHappened, writeWhatHappened] = useDraft('bugReport.whatHappened');
  const [stepsToReproduce, writeSteps] = useDraft('bugReport.steps');
  const [expectedBehavior, writeExpected] = useDraft('bugReport.expected');
  const [email, setEmail] = useState('');
  // The log stays out until it is picked, and the context goes along until it is unpicked.
  const [withLog, setWithLog] = useState(false);
  const [withContext, setWithContext] = useState(true);
  // Made once for each mounting, so a second try after a failure carries the same key as the
  // first.
  const [idempotencyKey] = useState(() => crypto.randomUUID());

  const send = async () => {
    if (!details.data) return;
    const { diagnostics, log, context } = details.data;
    // Spreading false or undefined adds no fields, so an unpicked or missing context simply leaves
    // its fields out.
    const answer = await requests.bugReport.submit({
      whatHappened,
      stepsToReproduce,
      expectedBehavior,
      email: email.trim() || undefined,
      logText: withLog ? log.text : undefined,
      ...(withContext && context && onlyKnown(context)),
      recentErrors: diagnostics.recentErrors,
      idempotencyKey,
    });
    // The order matters: deliveryInWords throws when the answer is an error, and then neither the
    // toast nor the settling below happens, so the drafts remain for another try.
    showToast({ text: deliveryInWords(answer) });
    // Hands over the text as it was when sending began, not what the field holds by now. That lets
    // words written in the meantime be told apart from those that were sent.
    settleDraft('bugReport.whatHappened', whatHappened);
    settleDraft('bugReport.steps', stepsToReproduce);
    settleDraft('bugReport.expected', expectedBehavior);
  };
  const { refusal, isUnderWay, submit } = useSending(send, onSent);

  const copy = () =>
    attempt(async () => {
      if (!details.data) return;
      const { diagnostics, log } = details.data;
      const words = { whatHappened, stepsToReproduce, expectedBehavior };
      const report = reportInWords({ ...words, diagnostics, logText: withLog ? log.text : undefined });
      await navigator.clipboard.writeText(report);
      showToast({ text: 'The report is copied.' });
    });

  // Only what happened is required. Three spaces count as nothing, and the other fields may stay
  // empty.
  const whyNot = whatHappened.trim() ? undefined : 'Say what happened.';
  return {
    details,
    whatHappened: { value: whatHappened, onWrite: writeWhatHappened },
    stepsToReproduce: { value: stepsToReproduce, onWrite: writeSteps },
    expectedBehavior: { value: expectedBehavior, onWrite: writeExpected },
    email: { value: email, onWrite: setEmail },
    log: { isPicked: withLog, onChange: setWithLog },
    context: { isPicked: withContext, onChange: setWithContext },
    isUnderWay,
    refusal,
    obstacle: isUnderWay ? 'It is being sent.' : whyNot,
    send: () => submit(),
    copy,
  };
}

function useReportDetails(place: string | null) {
  return useQuery({
    queryKey: ['bugReport', place],
    // Both requests run side by side, and if either fails the whole reading fails. Without a place
    // there is nothing to resolve, and context is undefined.
    queryFn: async () => {
      const [preview, context] = await Promise.all([
        requests.bugReport.getPreview(),
        place ? requests.bugReport.resolveRun(place) : undefined,
      ]);
      return { ...preview, context };
    },
    gcTime: 0, // the next report tells of its own moment
  });
}

/**
 * Throws on an error so that the caller stops there. Any delivery other than "accepted" is told as
 * kept for later.
 */
function deliveryInWords(result: BugReportResult): string {
  if ('error' in result) throw new Error(result.error);
  return result.delivery === 'accepted'
    ? 'Your report has arrived. Thank you.'
    : 'Your report is kept, and goes out as soon as there is a way.';
}

/**
 * Leaves out entries that are null and keeps empty strings: { a: "x", b: null } becomes { a: "x"
 * }.
 */
const onlyKnown = (context: Record<string, string | null>): Record<string, string> =>
  Object.fromEntries(Object.entries(context).filter((entry): entry is [string, string] => entry[1] !== null));

import { useQuery } from '@tanstack/react-query';
import { useState } from 'react';
import {
  type BugReportDiagnostics,
  type BugReportResult,
  BUG_REPORT_LIMITS as LIMITS,
} from '../../../shared/types/bugReport';
import { Button } from '../components/basics/Button';
import { Choice } from '../components/basics/Choice';
import { EntryError } from '../components/basics/EntryError';
import { Field, TextArea } from '../components/basics/Field';
import { Placeholder } from '../components/states/Placeholder';
import { openEnvelope, reasonOf } from '../data/answers';
import { useValue } from '../data/store';
import { useDraft } from '../data/useDraft';
import { Dialog } from '../overlays/Dialog';
import { showToast } from '../overlays/toastMessages';
import { reportedPlace } from './openBugReport';

export function BugReportDialog() {
  const place = useValue(reportedPlace);
  const close = () => reportedPlace.set(undefined);
  return (
    <Dialog label="Report a problem" className="bug-report" isOpen={place !== undefined} onClose={close}>
      {place !== undefined && <BugReport place={place} onClose={close} />}
    </Dialog>
  );
}

function useReportDetails(place: string | null) {
  return useQuery({
    queryKey: ['bugReport', place],
    queryFn: async () => {
      const { bugReport } = window.desktopApi;
      const [preview, context] = await Promise.all([
        bugReport.getPreview(),
        place ? bugReport.resolveRun(place) : undefined,
      ]);
      return { ...openEnvelope(preview), context: context && openEnvelope(context) };
    },
    gcTime: 0, // the next report tells of its own moment
  });
}

function BugReport({ place, onClose }: { place: string | null; onClose: () => void }) {
  const details = useReportDetails(place);
  const [whatHappened, writeWhatHappened] = useDraft('bugReport.whatHappened');
  const [stepsToReproduce, writeSteps] = useDraft('bugReport.steps');
  const [expectedBehavior, writeExpected] = useDraft('bugReport.expected');
  const [email, setEmail] = useState('');
  const [withLog, setWithLog] = useState(false);
  const [withContext, setWithContext] = useState(true);
  const [idempotencyKey] = useState(() => crypto.randomUUID());
  const [sending, setSending] = useState<{ isUnderWay: boolean; refusal?: string }>({ isUnderWay: false });

  const { data } = details;
  if (!data) return <Placeholder what="What a report would carry" query={details} />;
  const { diagnostics, log, context } = data;

  const send = async () => {
    setSending({ isUnderWay: true });
    try {
      const result = openEnvelope(
        await window.desktopApi.bugReport.submit({
          whatHappened,
          stepsToReproduce,
          expectedBehavior,
          email: email.trim() || undefined,
          logText: withLog ? log.text : undefined,
          ...(withContext && context && onlyKnown(context)),
          recentErrors: diagnostics.recentErrors,
          idempotencyKey,
        }),
      );
      if (!result) return;
      const refusal = 'error' in result ? result.error : undefined;
      setSending({ isUnderWay: false, refusal });
      if (refusal) return;
      for (const write of [writeWhatHappened, writeSteps, writeExpected]) write('');
      showToast({ text: DELIVERED[result.delivery] ?? '' });
      onClose();
    } catch (error) {
      setSending({ isUnderWay: false, refusal: reasonOf(error) });
    }
  };

  const obstacle = sending.isUnderWay
    ? 'It is being sent.'
    : whatHappened.trim()
      ? undefined
      : 'Say what happened.';
  return (
    <>
      <header className="dialog-head">
        <h2 className="title">Report a problem</h2>
      </header>
      <div className="report">
        <Words
          label="What happened"
          value={whatHappened}
          onWrite={writeWhatHappened}
          max={LIMITS.whatHappenedMax}
        />
        <Words
          label="How to see it again"
          value={stepsToReproduce}
          onWrite={writeSteps}
          max={LIMITS.stepsMax}
        />
        <Words
          label="What you expected"
          value={expectedBehavior}
          onWrite={writeExpected}
          max={LIMITS.expectedMax}
        />
        <div>
          <b>Address for an answer</b>
          <Field
            label="Address for an answer"
            placeholder="Only if you want one"
            type="email"
            maxLength={LIMITS.emailMax}
            value={email}
            onChange={({ currentTarget }) => setEmail(currentTarget.value)}
          />
        </div>
        <section>
          <h3 className="h4">This goes along</h3>
          <pre tabIndex={0}>{diagnosticsInWords(diagnostics)}</pre>
          {context?.sessionId && (
            <Choice isPicked={withContext} onChange={setWithContext}>
              Which session and workflow it was about
            </Choice>
          )}
          {log.unavailable ? (
            <p className="dim">There is no log yet.</p>
          ) : (
            <>
              <Choice isPicked={withLog} onChange={setWithLog}>
                The end of the log, too. It may hold prompts and code, so read it first.
              </Choice>
              <pre tabIndex={0} aria-label="The end of the log" className={withLog ? undefined : 'left-out'}>
                {log.text}
              </pre>
            </>
          )}
        </section>
      </div>
      <div className="dialog-foot">
        {sending.refusal && <EntryError>{sending.refusal}</EntryError>}
        <span className="grow" />
        <Button onClick={onClose}>Keep for later</Button>
        <Button look="main" disabledBecause={obstacle} onClick={() => void send()}>
          {sending.isUnderWay ? 'Sending' : 'Send'}
        </Button>
      </div>
    </>
  );
}

const DELIVERED: Partial<Record<BugReportResult['delivery'], string>> = {
  accepted: 'Your report has arrived. Thank you.',
  queued: 'Your report is kept, and goes out as soon as there is a way.',
};

interface WordsProps {
  label: string;
  value: string;
  onWrite: (text: string) => void;
  max: number;
}

function Words({ label, value, onWrite, max }: WordsProps) {
  return (
    <div>
      <b>{label}</b>
      <TextArea
        label={label}
        maxLength={max}
        value={value}
        onChange={({ currentTarget }) => onWrite(currentTarget.value)}
      />
    </div>
  );
}

/** Exactly what is sent, with nothing left out. */
function diagnosticsInWords({ recentErrors, ...facts }: BugReportDiagnostics): string {
  const names: Record<keyof typeof facts, string> = {
    appVersion: 'Halvoran',
    platform: 'System',
    arch: 'Processor',
    shellVersion: 'Browser',
    environment: 'Build',
    installId: 'This installation',
  };
  const lines = Object.entries(names).map(([key, name]) => `${name}: ${facts[key as keyof typeof facts]}`);
  const errors = recentErrors.map(
    ({ at, seam, errorClass, message }) => `${at} ${seam} ${errorClass}: ${message}`,
  );
  return [...lines, '', errors.length > 0 ? 'Recent errors:' : 'No recent errors', ...errors].join('\n');
}

const onlyKnown = (context: Record<string, string | null>): Record<string, string> =>
  Object.fromEntries(Object.entries(context).filter((entry): entry is [string, string] => entry[1] !== null));

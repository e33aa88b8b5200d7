/*
 * Shows the form for reporting a problem and offers one of two ways out for it, sending or
 * copying. Whether it stands open depends on the shared value reportedPlace, which is set from
 * outside to open it and set to undefined here to close it. The inner form takes its words,
 * choices and actions from useBugReport and keeps no state of its own. Until the details have been
 * read a placeholder stands in its place, and after that hasAddress decides which fields and which
 * main button appear.
 */
import { BUG_REPORT_LIMITS as LIMITS } from '../../../shared/types/bugReport';
import { Button } from '../components/basics/Button';
import { Choice } from '../components/basics/Choice';
import { EntryError } from '../components/basics/EntryError';
import { Field, TextArea } from '../components/basics/Field';
import { Placeholder } from '../components/states/Placeholder';
import { useValue } from '../data/store';
import { Dialog } from '../overlays/Dialog';
import { reportedPlace } from './openBugReport';
import { diagnosticsInWords } from './reportInWords';
import { useBugReport } from './useBugReport';

/**
 * Stays mounted while closed, so that it can notice when reportedPlace gets a value.
 */
export function BugReportDialog() {
  // Compared with undefined and not tested for truth: null is an open report that is about no
  // particular place, and a plain truth test would keep that one shut.
  const place = useValue(reportedPlace);
  const close = () => reportedPlace.set(undefined);
  return (
    <Dialog label="Report a problem" className="bug-report" isOpen={place !== undefined} onClose={close}>
      {place !== undefined && <BugReport place={place} onClose={close} />}
    </Dialog>
  );
}

/**
 * Mounted only while a report is open. Each opening therefore starts with fresh component state,
 * and only what useBugReport keeps as drafts comes back.
 */
function BugReport({ place, onClose }: { place: string | null; onClose: () => void }) {
  const report = useBugReport(place, onClose);
  const { data } = report.details;
  // Covers both the first reading and a failed one, since data is missing in either case. It has
  // to stay below the hook call, because hooks must run in the same order on each render.
  if (!data) return <Placeholder what="What a report would carry" query={report.details} />;
  const { hasAddress, diagnostics, log, context } = data;
  return (
    <>
      <header className="dialog-head">
        <h2 className="title">Report a problem</h2>
      </header>
      <div className="report">
        {!hasAddress && (
          <p>
            This build has no address to send reports to. Copy the report, and give it to whoever has given
            you Halvoran.
          </p>
        )}
        <Words label="What happened" {...report.whatHappened} max={LIMITS.whatHappenedMax} />
        <Words label="How to see it again" {...report.stepsToReproduce} max={LIMITS.stepsMax} />
        <Words label="What you expected" {...report.expectedBehavior} max={LIMITS.expectedMax} />
        {hasAddress && (
          <div>
            <b>Address for an answer</b>
            <Field
              label="Address for an answer"
              placeholder="Only if you want one"
              type="email"
              maxLength={LIMITS.emailMax}
              value={report.email.value}
              onChange={({ currentTarget }) => report.email.onWrite(currentTarget.value)}
            />
          </div>
        )}
        <section>
          <h3 className="h4">This goes along</h3>
          <pre tabIndex={0}>{diagnosticsInWords(diagnostics)}</pre>
          {context?.sessionId && <Choice {...report.context}>Which session and workflow it was about</Choice>}
          {log.unavailable ? (
            <p className="dim">There is no log yet.</p>
          ) : (
            <>
              <Choice {...report.log}>
                The end of the log, too. It may hold prompts and code, so read it first.
              </Choice>
              <pre
                tabIndex={0}
                aria-label="The end of the log"
                className={report.log.isPicked ? undefined : 'left-out'}
              >
                {log.text}
              </pre>
            </>
          )}
        </section>
      </div>
      <div className="dialog-foot">
        {report.refusal && <EntryError>{report.refusal}</EntryError>}
        <span className="grow" />
        <Button onClick={onClose}>Keep for later</Button>
        {hasAddress ? (
          <Button look="main" disabledBecause={report.obstacle} onClick={() => report.send()}>
            {report.isUnderWay ? 'Sending' : 'Send'}
          </Button>
        ) : (
          <Button look="main" disabledBecause={report.obstacle} onClick={() => report.copy()}>
            Copy the report
          </Button>
        )}
      </div>
    </>
  );
}

interface WordsProps {
  label: string;
  value: string;
  /**
   * Gets the whole text of the field after each change, not just what was typed.
   */
  onWrite: (text: string) => void;
  /**
   * The browser stops typing and pasting at this length, counted in UTF-16 units. It does not
   * shorten a value that is set from code.
   */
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

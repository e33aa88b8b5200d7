/*
 * Shows changed lines, the list of files and the panel for landing, first as specimens and also as
 * parts that the sample session puts on its stage and in its aside. The three do not talk to each
 * other: the lines are fixed, the files remember which were seen, and the panel keeps its message
 * and one choice. What stage a landing has reached comes from the caller, so the same panel can be
 * drawn once for each state.
 */
import { useState } from 'react';
import { Button } from '../../components/basics/Button';
import { DiffFile } from '../../components/diff/DiffFile';
import { DiffLine } from '../../components/diff/DiffLine';
import { DiffNote } from '../../components/diff/DiffNote';
import { LandingPanel, type LandingState } from '../../components/diff/LandingPanel';
import { Specimen } from '../Specimen';

/**
 * Each landing state gets a specimen with its kind as both key and label, so a kind may appear
 * only once in LANDINGS.
 */
export function DiffSpecimens() {
  return (
    <>
      <Specimen
        label="Lines: removed, added, changed words, unchanged; notes: draft, sent, without its line"
        isWide
      >
        <SampleDiff />
      </Specimen>
      <Specimen label="Files: open, seen, in conflict">
        <SampleFiles />
      </Specimen>
      {LANDINGS.map((state) => (
        <Specimen key={state.kind} label={`Landing: ${state.kind}`}>
          <SampleLanding state={state} />
        </Specimen>
      ))}
    </>
  );
}

/**
 * The kind decides which further field goes with it: 'blocked' brings a reason and 'landed' a
 * time, while 'ready' and 'landing' stand alone.
 */
const LANDINGS: readonly LandingState[] = [
  { kind: 'blocked', because: '1 finding is still open.' },
  { kind: 'ready' },
  { kind: 'landing' },
  { kind: 'landed', at: '11:20' },
];

export function SampleDiff() {
  return (
    <div className="code" tabIndex={0} role="region" aria-label="Changed lines">
      <div className="hunk">deliver · src/webhooks/sender.ts</div>
      <DiffLine kind="same" oldNumber={18} newNumber={18}>
        <span className="k">const</span> LIMIT = 5
      </DiffLine>
      <DiffLine kind="removed" oldNumber={20}>
        <span className="k">export async function</span> <span className="f">deliver</span>(event:
        WebhookEvent) {'{'}
      </DiffLine>
      <DiffLine kind="added" newNumber={20}>
        <span className="k">export async function</span> <span className="f">deliver</span>(event:
        WebhookEvent
        <mark>, clock = utc</mark>) {'{'}
      </DiffLine>
      <DiffNote text="Read the limit from the project's settings, like the mail queue does." />
      <DiffLine kind="same" oldNumber={22} newNumber={22}>
        {'  '}
        <span className="c">{'// 1, 4, 16, 64 seconds'}</span>
      </DiffLine>
      <DiffNote text="Name the unit." isSent />
      <DiffNote text="Is it still needed?" line="const LIMIT = 5" />
      <DiffLine kind="removed" oldNumber={57}>
        {'  '}
        <span className="k">return</span> 4 ** <mark>attempt</mark> * 1000
      </DiffLine>
    </div>
  );
}

export function SampleFiles() {
  // Holds names and not paths, matching both `has` and `mark` below. One file starts out as seen,
  // so that state shows without a click.
  const [seen, setSeen] = useState<ReadonlySet<string>>(new Set(['sign.ts']));
  const files = [
    { name: 'sender.ts', added: 32, removed: 19 },
    { name: 'sender.retry.test.ts', added: 96, removed: 0 },
    { name: 'sign.ts', added: 12, removed: 4 },
    { name: 'clock.ts', added: 9, removed: 2, isConflicted: true },
  ];
  // Works on a copy, because React compares state by identity: changing the old set in place and
  // setting it again would not draw the list anew. With only 'sign.ts' seen, marking 'clock.ts'
  // gives a set of both, and unmarking 'sign.ts' from there leaves 'clock.ts'.
  const mark = (name: string, isSeen: boolean) => {
    const next = new Set(seen);
    if (isSeen) next.add(name);
    else next.delete(name);
    setSeen(next);
  };
  // The name is the key and also completes the path. 'sender.ts' stays the open file, since onOpen
  // is empty; the seen marks do respond.
  return (
    <>
      {files.map((file) => (
        <DiffFile
          key={file.name}
          {...file}
          path={`src/webhooks/${file.name}`}
          isOpen={file.name === 'sender.ts'}
          isSeen={seen.has(file.name)}
          onOpen={() => {}}
          onSeen={(isSeen) => mark(file.name, isSeen)}
        />
      ))}
    </>
  );
}

/**
 * Message and choice belong to each mounted panel, so typing in one specimen leaves the others
 * alone. The checks are the same whatever the state, and onLand is empty, so pressing it does not
 * move the panel from 'ready' to 'landing'; only another `state` from the caller does.
 */
export function SampleLanding({ state }: { state: LandingState }) {
  const [message, setMessage] = useState('Sign every webhook attempt when it is sent');
  const [keepsCommits, setKeepsCommits] = useState(false);
  return (
    <LandingPanel
      checks={[
        { mark: 'done', text: '31 of 31 tests pass', meta: '11:03' },
        { mark: 'check', text: 'Checking in a browser', meta: '2 min' },
        { mark: 'block', text: '1 finding: retry limit read twice' },
        { mark: 'wait', text: '2 files not committed' },
        { mark: 'idle', text: 'main is 1 commit ahead, no conflict' },
      ]}
      state={state}
      commitCount={2}
      hasUncommittedFiles
      keepsCommits={keepsCommits}
      onKeepCommits={setKeepsCommits}
      message={message}
      onWriteMessage={setMessage}
      onLand={() => {}}
      onOpenPullRequest={() => {}}
    >
      <Button look="bare">Commit only</Button>
      <Button look="bare">Push the branch</Button>
      <Button look="bare">Mark complete</Button>
      <Button look="bare">Dismiss session</Button>
    </LandingPanel>
  );
}

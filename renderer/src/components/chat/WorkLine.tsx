import { type ReactNode, useId, useState } from 'react';
import { Mark } from '../basics/Mark';

/** Waiting work goes on once the person has answered. */
export type WorkState = 'running' | 'waiting' | 'done' | 'failed';

interface WorkLineProps {
  state: WorkState;
  /** What came of the calls: "Edited sender.ts +38 −21". */
  children: ReactNode;
  took?: ReactNode;
  lastOutputAt?: number;
  /** The newest two lines of output, while it runs. */
  tail?: string;
  /** The single calls, shown when the line is opened. */
  calls?: ReactNode;
}

const MARKS = { running: 'run', waiting: 'pause', done: 'done', failed: 'fail' } as const;

/** All tool calls between two texts, folded into one line. */
export function WorkLine({ state, children, took, lastOutputAt, tail, calls }: WorkLineProps) {
  const callsId = useId();
  const [isOpen, setOpen] = useState(false);
  const summary = (
    <>
      <span className="cut">{children}</span>
      {took && <span className="t">{took}</span>}
    </>
  );
  return (
    <div className="work">
      <span className="mg">
        {/* A failure the agent works on is nobody's business yet. */}
        <Mark kind={MARKS[state]} isCalm={state === 'failed'} lastOutputAt={lastOutputAt} />
      </span>
      {calls ? (
        <button type="button" aria-expanded={isOpen} aria-controls={callsId} onClick={() => setOpen(!isOpen)}>
          {summary}
        </button>
      ) : (
        <div>{summary}</div>
      )}
      {calls && (
        <div className="calls" id={callsId} hidden={!isOpen}>
          {isOpen && calls}
        </div>
      )}
      {tail && <pre className="tail">{tail}</pre>}
    </div>
  );
}

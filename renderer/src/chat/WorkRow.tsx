import { useEffect, useState } from 'react';
import type { WaitForPerson } from '../../../shared/types/conversation';
import type { ToolCall } from '../../../shared/types/unifiedMessage';
import { Counts } from '../components/basics/Counts';
import { WorkLine, type WorkState } from '../components/chat/WorkLine';
import { duration } from '../components/time';
import { toolCallInWords } from '../inbox/asks/toolCall';
import { deedOf } from './deeds';
import type { WorkItem } from './foldTurn';
import { type Retry, standstillInWords } from './retry';
import { isOpenCall } from './transcript';
import { workedMs } from './useWaits';
import { type Piece, pastWork, presentWork, type WorkInWords } from './workInWords';

interface WorkRowProps {
  work: WorkItem;
  isLive: boolean;
  /** The agent cannot go on before the person has answered. */
  isWaiting: boolean;
  lastOutputAt: number | undefined;
  waits: readonly WaitForPerson[];
}

/** What came of some tool calls or, for the newest ones, what the agent does right now. */
export function WorkRow({ work, isLive, isWaiting, lastOutputAt, waits }: WorkRowProps) {
  const { calls, thoughts, startedAt, endedAt } = work;
  const last = calls.at(-1);
  // Whoever was stopped or cut off has left its last call unfinished.
  const isDone = !last || last.status === 'success';
  const state = isLive ? (isWaiting ? 'waiting' : 'running') : isDone ? 'done' : 'failed';
  const { pieces, lines } = inWords(calls, state);
  const tookMs = workedMs(startedAt, endedAt ?? startedAt, waits);
  return (
    <WorkLine
      state={state}
      took={isLive ? <Elapsed since={startedAt} /> : tookMs >= 1000 ? duration(tookMs) : undefined}
      lastOutputAt={isLive ? lastOutputAt : undefined}
      tail={isLive ? tailOf(last) : undefined}
      calls={<Details calls={calls} thoughts={thoughts} />}
    >
      <Pieces pieces={pieces} /> {lines && <Counts {...lines} />}
    </WorkLine>
  );
}

/** The agent is at work, and there is nothing to show for it yet. */
export function QuietRow({ since, retry, agent }: { since: number; retry?: Retry; agent: string }) {
  return (
    <WorkLine state={retry ? 'waiting' : 'running'} took={<Elapsed since={since} />}>
      {retry ? `${agent} ${standstillInWords(retry)}.` : 'Thinking'}
    </WorkLine>
  );
}

function inWords(calls: readonly ToolCall[], state: WorkState): WorkInWords {
  if (state === 'waiting') return { pieces: [{ text: 'Waits for your answer' }] };
  const isRunning = state === 'running';
  if (calls.length === 0) return { pieces: [{ text: isRunning ? 'Thinking' : 'Thought about it' }] };
  const open = isRunning ? calls.findLast(isOpenCall) : undefined;
  return open ? { pieces: presentWork(open) } : pastWork(calls);
}

const Pieces = ({ pieces }: { pieces: readonly Piece[] }) =>
  // A sentence is written anew whole.
  pieces.map(({ text, isName }, index) => (isName ? <b key={index}>{text}</b> : text));

function Elapsed({ since }: { since: number }) {
  const [now, setNow] = useState(Date.now);
  useEffect(() => {
    const timer = setInterval(() => setNow(Date.now()), 1000);
    return () => clearInterval(timer);
  }, []);
  return duration(Math.max(0, now - since));
}

const TAIL_LINES = 2;

/** The end of what the newest command has printed. */
function tailOf(call: ToolCall | undefined): string | undefined {
  if (!call?.result || deedOf(call).kind !== 'run') return undefined;
  return call.result.content.trimEnd().split('\n').slice(-TAIL_LINES).join('\n') || undefined;
}

/** Drawn only once somebody opens the line. */
function Details({ calls, thoughts }: Pick<WorkItem, 'calls' | 'thoughts'>) {
  return (
    <>
      {thoughts.map((thought, index) => (
        <p key={index} className="thought">
          {thought}
        </p>
      ))}
      {calls.map((call) => (
        <CallDetails key={call.id} call={call} />
      ))}
    </>
  );
}

function CallDetails({ call }: { call: ToolCall }) {
  const { input, name, result, childToolCalls = [] } = call;
  const isChange = deedOf(call).kind === 'change';
  const { subject } = toolCallInWords(name, input);
  // Which file it was stands above its lines, and that it was changed is no news.
  const shown = isChange ? subject.replace(/^.*\n/, '') : subject;
  const answer = isChange && call.status === 'success' ? undefined : result?.content;
  return (
    <div>
      <p>
        <Pieces pieces={isOpenCall(call) ? presentWork(call) : pastWork([call]).pieces} />
      </p>
      {shown && (
        <pre className="tail" tabIndex={0}>
          {shown}
        </pre>
      )}
      {answer && (
        <pre className="tail" tabIndex={0}>
          {answer}
        </pre>
      )}
      {childToolCalls.map((child) => (
        <p key={child.id}>
          <Pieces pieces={pastWork([child]).pieces} />
        </p>
      ))}
    </div>
  );
}

/*
 * Shows the leading agent of a run in one of two forms, chosen by the run's substrate: its
 * terminal, or a conversation with a dock below. In the second form the two parts share a ref,
 * through which sending in the dock can move the conversation to its end.
 */
import { useMemo, useRef } from 'react';
import { AGENT_PROVIDER_LABELS } from '../../../shared/agents/providers';
import type { Session } from '../../../shared/types/session';
import type { WorkflowRunRow } from '../../../shared/types/workflowRows';
import { TerminalScreen } from '../terminals/TerminalScreen';
import { agentTerminalOf } from '../terminals/terminalSource';
import { RunConversation } from './RunConversation';
import { RunDock } from './RunDock';
import { isRunAtWork } from './runInWords';

/** The one agent that leads a whole run, in a conversation or in its own terminal. */
export function LeaderPane({ run, session }: { run: WorkflowRunRow; session?: Session }) {
  // Starts as a function that does nothing, so a send is harmless before another one is put in.
  // The dock reads the ref at the moment of sending and not at render.
  const toEnd = useRef(() => {});
  // Kept per run, so that renders do not hand the terminal a new source. It stands above the early
  // return because hooks must run in the same order each time.
  const terminal = useMemo(() => agentTerminalOf(run.id), [run.id]);
  if (run.substrate === 'interactive') {
    return <TerminalScreen label={AGENT_PROVIDER_LABELS[run.agent_provider]} source={terminal} />;
  }
  return (
    <>
      <RunConversation
        runId={run.id}
        session={session}
        isWorking={isRunAtWork(run) || run.status === 'awaiting_input'}
        toEnd={toEnd}
      />
      <RunDock run={run} onSend={() => toEnd.current()} />
    </>
  );
}

import { AGENT_PROVIDER_LABELS } from '../../../shared/agents/providers';
import type { Session } from '../../../shared/types/session';
import { NextStep } from '../agentTools/NextStep';
import { Mark } from '../components/basics/Mark';
import { useActivity } from '../sessions/activity';
import { isSignedOut } from '../sessions/failure';
import { isBusy } from '../sessions/railGroups';

/** Where the agent is refused because nobody is signed in to it: the way to do so, without leaving the chat. */
export function SignedOut({ session }: { session: Session }) {
  const retry = useActivity(session.id)?.retry;
  const isRefused = isBusy(session) ? retry?.reason === 'signedOut' : isSignedOut(session.error);
  if (!isRefused) return null;
  return (
    <div className="way-on">
      <Mark kind="pause" label="Waiting" />
      <span className="grow">{AGENT_PROVIDER_LABELS[session.agentProvider]} is not signed in.</span>
      <NextStep provider={session.agentProvider} step="signIn" />
    </div>
  );
}

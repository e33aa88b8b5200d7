/*
 * Shows the side panel about an agent's connection: its facts, the last error and contact,
 * accesses still being ended, and how a move to another connection stands. Below are the acts, and
 * at the foot WaysOut, which asks before it disconnects or puts away. An archived agent keeps the
 * information but is offered no acts.
 */
import { useState } from 'react';
import { formatLastSeen, type PersistentAgentView } from '../../../shared/types/persistentAgents';
import { Confirmation } from '../components/asks/Confirmation';
import { Button } from '../components/basics/Button';
import { Line } from '../components/basics/Line';
import { useNow } from '../components/useNow';
import { counted } from '../components/words';
import { useThread } from './agentsData';
import { connecting, disconnectAgent, putAway, testConnection } from './deeds';
import { Facts } from './Facts';
import { isNewcomer, isOnItsWay } from './standing';

/** How the agent is reached, and what can be done about that. */
export function ConnectionSide({ agent }: { agent: PersistentAgentView }) {
  const { connection, pendingSwitch, lastSwitchError, retiredConnections, archivedAt } = agent;
  // No connection and a revoked one count alike as disconnected. A revoked one still shows its
  // last error and when it was last seen, though with the idle mark.
  const isLive = connection !== null && connection.state !== 'revoked';
  const now = useNow();
  // Once it has been in, it no longer waits for what it did before.
  const facts = connection?.facts.filter(
    ({ status }) => connection.verifiedAt === null || status !== 'waiting',
  );
  // The error of a failed move is held back while another move is pending. The button for another
  // way is gone then, too, so that no second move is begun from here. A newcomer's facts are left
  // out; PairingCard draws the facts of its connection.
  return (
    <aside className="side" aria-label="Connection">
      <h2 className="h4">Connection</h2>
      {facts && !isNewcomer(agent) && <Facts facts={facts} />}
      {!isLive && (
        <Line mark="pause" label="Waiting">
          Disconnected
        </Line>
      )}
      {connection?.lastError && <p className="dim">{connection.lastError}</p>}
      {connection?.lastSeenAt && (
        <Line mark={isLive ? 'done' : 'idle'} meta={formatLastSeen(connection.lastSeenAt, now)}>
          Last seen
        </Line>
      )}
      {connection?.remoteRevoke && <Closing {...connection.remoteRevoke}>Its access is being ended</Closing>}
      {retiredConnections.map(({ connectionId, remoteRevoke }) => (
        <Closing key={connectionId} {...remoteRevoke}>
          Its old connection is being closed
        </Closing>
      ))}
      {pendingSwitch && <p className="dim">It moves to its new connection once it has answered there.</p>}
      {lastSwitchError && !pendingSwitch && (
        <Line mark="block" label="Not done">
          {lastSwitchError}
        </Line>
      )}
      {archivedAt === null && (
        <div className="row-x acts">
          {isLive && (
            <Button isSmall onClick={() => testConnection(connection.id)}>
              Test it
            </Button>
          )}
          {!pendingSwitch && (
            <Button look="bare" isSmall onClick={() => connecting.set({ agent })}>
              Connect it another way
            </Button>
          )}
        </div>
      )}
      <span className="grow" />
      {archivedAt === null && <WaysOut agent={agent} isLive={isLive} />}
    </aside>
  );
}

interface ClosingProps {
  state: 'pending' | 'gave_up';
  attempts: number;
  lastError: string | null;
  children: string;
}

/**
 * With 0 attempts the count is left out, 1 reads '1 try' and 3 reads '3 tries'. The last error
 * appears only as a tooltip on the line.
 */
function Closing({ state, attempts, lastError, children }: ClosingProps) {
  return (
    <div title={lastError ?? undefined}>
      <Line
        mark={state === 'pending' ? 'wait' : 'block'}
        label={state === 'pending' ? 'Under way' : 'Given up'}
        meta={attempts > 0 ? (attempts === 1 ? '1 try' : `${attempts} tries`) : undefined}
      >
        {children}
      </Line>
    </div>
  );
}

/**
 * Works in two steps: while `asked` is unset it offers the buttons, and a click on one puts the
 * matching question in their place. Disconnecting is offered only for a live connection, putting
 * away also without one.
 */
function WaysOut({ agent, isLive }: { agent: PersistentAgentView; isLive: boolean }) {
  const [asked, setAsked] = useState<'disconnect' | 'putAway'>();
  const { id, displayName } = agent;
  const messages = useThread(id).data?.messages ?? [];
  // Counts within the messages that useThread has at hand. Before they have loaded the count is 0,
  // and the sentence about lost messages is left out. Probes do not count.
  const lost = messages.filter((message) => !message.isProbe && isOnItsWay(message)).length;
  const close = () => setAsked(undefined);
  if (!asked) {
    return (
      <div className="row-x">
        {isLive && (
          <Button isSmall onClick={() => setAsked('disconnect')}>
            Disconnect
          </Button>
        )}
        <Button look="bare" isSmall onClick={() => setAsked('putAway')}>
          Put away
        </Button>
      </div>
    );
  }
  const isLeaving = asked === 'putAway';
  // Sentences that do not apply are false and drop out before the joining. Disconnecting a live
  // agent with 2 messages on their way gives all three sentences; putting away one that is already
  // disconnected gives only the last.
  const losses = [
    isLive && 'Its access ends at once.',
    isLive && lost > 0 && `${counted(lost, 'message')} it has not read will not reach it.`,
    isLeaving
      ? 'This thread stays at the end of the list, and nobody can write in it any more.'
      : 'This thread stays. To come back it needs a new code.',
  ];
  return (
    <Confirmation
      question={isLeaving ? `Put ${displayName} away?` : `Disconnect ${displayName}?`}
      confirm={isLeaving ? 'Put away' : 'Disconnect'}
      keep="Keep it"
      onKeep={close}
      onConfirm={() => {
        // Closing comes first, so the question is gone while the deed is still under way.
        close();
        void (isLeaving ? putAway(id) : disconnectAgent(id));
      }}
    >
      {losses.filter(Boolean).join(' ')}
    </Confirmation>
  );
}

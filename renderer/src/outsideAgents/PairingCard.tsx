/*
 * Shows what lets an agent in over one connection: instructions or a code, the steps with their
 * state, and the buttons to renew or cancel. The pairing is taken from freshPairings or else
 * queried from the main process. The clock decides how long it stays visible; after that a
 * sentence takes its place.
 */
import { useQuery } from '@tanstack/react-query';
import {
  type AgentConnectionView,
  type PairingPayload,
  type PersistentAgentView,
  vendorAppName,
} from '../../../shared/types/persistentAgents';
import { Button } from '../components/basics/Button';
import { CopyLine } from '../components/basics/CopyLine';
import { Mark } from '../components/basics/Mark';
import { useNow } from '../components/useNow';
import { queries } from '../data/mainProcess';
import { useValue } from '../data/store';
import { freshPairings, giveUpPairing, openAgents, renewPairing } from './deeds';
import { Facts } from './Facts';
import { isNewcomer } from './standing';

const MINUTE_MS = 60_000;

interface PairingCardProps {
  agent: PersistentAgentView;
  connection: AgentConnectionView;
}

/** What the person takes to an agent, so that it can come in. Its steps tick off by themselves. */
export function PairingCard({ agent, connection }: PairingCardProps) {
  // A fresh pairing wins over the queried one and also keeps the query from running.
  const fresh = useValue(freshPairings)[connection.id];
  const known = useQuery({
    ...queries.persistentAgents.getPairing.queryOptions({ connectionId: connection.id }),
    enabled: !fresh,
  });
  const pairing = fresh ?? known.data;
  const now = useNow();
  const endsAt = pairing?.pairingExpiresAt;
  // Rounded up, so that the last seconds still count: with 20 seconds left, 20 000 / 60 000 is
  // 0.33 and reads '1 min left'. At the end itself the result is 0, and the pairing is over.
  // Without an expiry it stays undefined, and the pairing does not run out here.
  const minutesLeft = endsAt ? Math.ceil((Date.parse(endsAt) - now) / MINUTE_MS) : undefined;
  const isOver = minutesLeft !== undefined && minutesLeft <= 0;
  // Taken from the connection and not from the pairing, since the words are needed even when there
  // is no pairing to look at.
  const hasCode = connection.transport === 'relay-mcp';
  return (
    <section className="pairing" aria-label={`Let ${agent.displayName} in`}>
      <h2 className="row-x">
        <Mark kind="wait" label="Being connected" />
        <button type="button" className="cut" onClick={() => openAgents(agent.id)}>
          <b>{agent.displayName}</b>
        </button>
        <span className="grow" />
        {minutesLeft !== undefined && !isOver && <span className="dim">{minutesLeft} min left</span>}
      </h2>
      {pairing && !isOver ? (
        <WhatToTake pairing={pairing} app={vendorAppName(agent.vendor)} />
      ) : (
        <p>{hasCode ? 'Its code can no longer be used.' : 'Its instructions were shown once.'}</p>
      )}
      <Facts facts={connection.facts} />
      <p className="dim">It can write to you and read your answers. It sees no project.</p>
      <div className="row-x">
        <Button isSmall onClick={() => renewPairing(connection.id)}>
          {hasCode ? 'New code' : 'New instructions'}
        </Button>
        {(agent.pendingSwitch || isNewcomer(agent)) && (
          <Button look="bare" isSmall onClick={() => giveUpPairing(agent, connection.id)}>
            Cancel
          </Button>
        )}
      </div>
    </section>
  );
}

/**
 * Instructions come first: where a pairing has them, neither address nor code is shown. Without
 * them the address appears only together with a code, and a pairing with neither leaves just the
 * sentence that they were shown once.
 */
function WhatToTake({ pairing, app }: { pairing: PairingPayload; app: string }) {
  const { instructionBrief: brief, pairingCode: code, mcpUrl } = pairing;
  if (brief) {
    return (
      <>
        <p>Paste these instructions in {app}. They are shown only now:</p>
        <CopyLine text={brief} shownAs="Instructions with its key" />
      </>
    );
  }
  if (!code) return <p>Its instructions were shown once.</p>;
  return (
    <>
      <p>Add this address to its tools:</p>
      <CopyLine text={mcpUrl} />
      <p>When it asks, give it this code:</p>
      <div className="pin">
        <CopyLine text={code} />
      </div>
    </>
  );
}

/*
 * Lets a person connect a new agent, or give an existing one another connection when `agent` is
 * passed. The connectors and the account decide between a sign-in view and the entry form. What is
 * chosen in the form goes as one bridge connection to connectAgent or to connectAnotherWay.
 */
import { useState } from 'react';
import {
  type AgentVendor,
  BRIDGE_AGENT_VENDORS,
  BRIDGE_DEFAULT_TRANSPORT,
  type BridgeTransport,
  isConnectorCallable,
  isOneOf,
  PERSISTENT_AGENT_MAX_DISPLAY_NAME,
  type PersistentAgentView,
  vendorAppName,
} from '../../../shared/types/persistentAgents';
import { Field } from '../components/basics/Field';
import { Segments } from '../components/basics/Segments';
import { Dialog } from '../overlays/Dialog';
import { EntryForm } from '../overlays/EntryDialog';
import { useAccount } from '../settings/cloud/cloudData';
import { SignIn } from '../settings/cloud/SignIn';
import { useConnectors } from './agentsData';
import { CloudObstacle } from './CloudObstacle';
import { connectAgent, connectAnotherWay, connecting } from './deeds';

const TRANSPORTS: { id: BridgeTransport; label: string; about: string }[] = [
  {
    id: 'relay-http',
    label: 'By instructions',
    about: 'You paste a text to it. It must be able to call web addresses.',
  },
  {
    id: 'relay-mcp',
    label: 'As a tool',
    about: 'You add an address to its tools and give it a code.',
  },
];

const VENDORS = BRIDGE_AGENT_VENDORS.map((id) => ({
  id,
  label: id === 'other' ? 'Another' : vendorAppName(id),
}));

/** A name, the application in which the agent lives, and how it is reached. */
export function ConnectDialog({ agent }: { agent?: PersistentAgentView }) {
  const connectors = useConnectors().data;
  const bridge = connectors?.find(({ definition }) => definition.kind === 'bridge');
  const [name, setName] = useState('');
  // The picker is shown for new agents only, so an existing one keeps its vendor. It still matters
  // then, because the default transport depends on it.
  const [vendor, setVendor] = useState<AgentVendor>(agent?.vendor ?? 'other');
  // Undefined until the person picks, so that the default keeps following the vendor. After a
  // pick, another vendor no longer alters the transport.
  const [chosen, setTransport] = useState<BridgeTransport>();
  // The defaults are looked up only with vendors from BRIDGE_AGENT_VENDORS. An existing agent may
  // have another one, which falls back to the entry for 'other'.
  const transport =
    chosen ?? BRIDGE_DEFAULT_TRANSPORT[isOneOf(BRIDGE_AGENT_VENDORS, vendor) ? vendor : 'other'];
  const close = () => connecting.set(undefined);
  const title = agent ? `Connect ${agent.displayName} another way` : 'Connect an agent';
  const isReady = bridge !== undefined && isConnectorCallable(bridge.availability);

  const account = useAccount();
  // Stays falsy until both the connectors and the account are known, so the sign-in view does not
  // flash up during loading. If the person is signed in and the bridge still cannot be called, the
  // form stays and CloudObstacle tells why.
  const needsSignIn = connectors && !isReady && account && account.display !== 'signed_in';

  // The test narrows `bridge` for the lines below; whyNot already gives a reason against sending
  // while there is none. Name and vendor are sent for a new agent only.
  const connect = async () => {
    if (!bridge) return;
    const connection = { kind: 'bridge', connectorId: bridge.definition.id, transport } as const;
    if (agent) await connectAnotherWay(agent.id, connection);
    else await connectAgent({ displayName: name.trim(), vendor }, connection);
  };
  // A missing name is told before an unreachable connector, and is asked of new agents only.
  // Blanks alone count as missing, since connect trims the name before it sends it.
  const whyNot = () => {
    if (!agent && !name.trim()) return 'Give it a name first.';
    return isReady ? undefined : 'It cannot be reached yet.';
  };
  return (
    <Dialog label={title} className="narrow" isOpen onClose={close}>
      {needsSignIn ? (
        <>
          <header className="dialog-head">
            <h2 className="title">{title}</h2>
          </header>
          <div className="dialog-entries">
            <SignIn purpose={bridge?.availability.message ?? null} />
          </div>
        </>
      ) : (
        <EntryForm
          title={title}
          verb="Connect"
          verbUnderWay="Connecting"
          disabledBecause={whyNot()}
          onSend={connect}
          onClose={close}
        >
          {!agent && (
            <>
              <b>Name</b>
              <Field
                autoFocus
                label="Name"
                placeholder="As you call it"
                autoComplete="off"
                maxLength={PERSISTENT_AGENT_MAX_DISPLAY_NAME}
                value={name}
                onChange={({ currentTarget }) => setName(currentTarget.value)}
              />
              <b>Where it lives</b>
              <Segments
                label="Where it lives"
                options={VENDORS}
                value={isOneOf(BRIDGE_AGENT_VENDORS, vendor) ? vendor : null}
                onChange={setVendor}
              />
            </>
          )}
          <b>How it is reached</b>
          <Segments
            label="How it is reached"
            options={TRANSPORTS}
            value={transport}
            onChange={setTransport}
          />
          <p className="dim">{TRANSPORTS.find(({ id }) => id === transport)?.about}</p>
          {connectors && !isReady && <CloudObstacle availability={bridge?.availability} />}
        </EntryForm>
      )}
    </Dialog>
  );
}

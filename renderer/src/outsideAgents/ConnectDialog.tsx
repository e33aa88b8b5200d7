import { type FormEvent, useState } from 'react';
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
import { Button } from '../components/basics/Button';
import { EntryError } from '../components/basics/EntryError';
import { Field } from '../components/basics/Field';
import { Segments } from '../components/basics/Segments';
import { reasonOf } from '../data/answers';
import { Dialog } from '../overlays/Dialog';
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
  const [vendor, setVendor] = useState<AgentVendor>(agent?.vendor ?? 'other');
  const [chosen, setTransport] = useState<BridgeTransport>();
  const transport =
    chosen ?? BRIDGE_DEFAULT_TRANSPORT[isOneOf(BRIDGE_AGENT_VENDORS, vendor) ? vendor : 'other'];
  const [refusal, setRefusal] = useState<string>();
  const [isBusy, setBusy] = useState(false);
  const close = () => connecting.set(undefined);
  const title = agent ? `Connect ${agent.displayName} another way` : 'Connect an agent';
  const isReady = bridge !== undefined && isConnectorCallable(bridge.availability);

  const account = useAccount();
  const needsSignIn = connectors && !isReady && account && account.display !== 'signed_in';

  const connect = async (event: FormEvent) => {
    event.preventDefault();
    if (!bridge || !isReady || isBusy) return;
    const connection = { kind: 'bridge', connectorId: bridge.definition.id, transport } as const;
    setBusy(true);
    setRefusal(undefined);
    try {
      if (agent) await connectAnotherWay(agent.id, connection);
      else await connectAgent({ displayName: name.trim(), vendor }, connection);
      close();
    } catch (error) {
      setRefusal(reasonOf(error));
      setBusy(false);
    }
  };
  return (
    <Dialog label={title} className="narrow" isOpen onClose={close}>
      <header className="dialog-head">
        <h2 className="title">{title}</h2>
      </header>
      {needsSignIn ? (
        <div className="connect-agent">
          <SignIn purpose={bridge?.availability.message ?? null} />
        </div>
      ) : (
        <form onSubmit={(event) => void connect(event)}>
          <div className="connect-agent">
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
            {refusal && <EntryError>{refusal}</EntryError>}
          </div>
          <div className="dialog-foot">
            <span className="grow" />
            <Button onClick={close}>Cancel</Button>
            <Button
              type="submit"
              look="main"
              keys="enter"
              disabledBecause={!agent && !name.trim() ? 'Give it a name first.' : undefined}
            >
              {isBusy ? 'Connecting' : 'Connect'}
            </Button>
          </div>
        </form>
      )}
    </Dialog>
  );
}

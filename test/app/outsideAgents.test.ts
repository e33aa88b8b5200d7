/*
 * Shows the thread between a person and an agent that runs outside the program, from two sides.
 * The first test writes a thread straight into the database and checks how the page tells it,
 * through disconnecting and putting away. The second starts with no thread: the person lets an
 * agent in through a loopback cloud, and a scripted agent made from the copied instructions reads
 * and answers. The helper writeThread sets up the states that the first test looks for, so its
 * messages and the expected texts have to change together.
 */
import { dirname } from 'node:path';
import { expect, test } from 'vitest';
import { makeDatabaseLike } from '../../main/src/orchestrator/databaseLike';
import { type InboundMessage, PersistentAgentStore } from '../../main/src/orchestrator/persistentAgents';
import { eventually, gitProject, migratedDatabaseService } from '../builders';
import { loopbackCloud } from '../stand-ins/cloud';
import { agentByBrief } from '../stand-ins/cloud/agentByBrief';
import { scriptedConnector } from '../stand-ins/scriptedConnector';
import { axeFaults } from './axeFaults';
import { computer } from './computer';
import { startApp } from './index';

test('the thread of an outside agent shows what is new and what has become of each message', async () => {
  const records = migratedDatabaseService();
  records.createProject('Tidewater', (await gitProject()).path);
  // The store works on the open database, so the whole thread is written before the connection
  // closes and the program starts.
  await writeThread(new PersistentAgentStore({ db: makeDatabaseLike(records), ...CLOCK }));
  records.close();
  const dataDirectory = dirname(records.getDb().name);
  const app = await startApp({ dataDirectory, isDevelopmentBuild: true });
  const { page } = app;
  await app.rpc.halvoran.config.update.mutate({ agents: { enabled: true } });

  await page
    .getByRole('navigation', { name: 'Sessions' })
    .getByRole('button', { name: /Harbour Watch/ })
    .click();
  const thread = page.getByRole('region', { name: 'Messages with Harbour Watch' });
  // Counts what came in after markThreadRead: the message about berth 2 and the one about the
  // pilot boat.
  await thread.getByText('2 new messages').waitFor();
  await thread.getByText('Picked up').waitFor();
  // The link comes from the delivery of the message about berth 2, not from its list of links.
  expect(await thread.getByRole('link', { name: 'Open' }).getAttribute('href')).toMatch(/\/pull\/5$/);
  // A count is polled here because the text has to be absent, which can be true only a moment
  // after the click.
  await eventually(() =>
    page.getByRole('navigation', { name: 'Sessions' }).getByText('Outside agents').count(),
  ).toBe(0);
  expect(await axeFaults(page)).toEqual([]);

  await thread.getByRole('textbox', { name: 'Write to Harbour Watch' }).fill('And Vik?');
  await page.keyboard.press('Enter');
  await thread.getByText('Queued').waitFor();
  await page.getByRole('button', { name: 'Disconnect' }).click();
  const question = page.getByRole('group', { name: 'Disconnect Harbour Watch?' });
  // Two messages have no receipt by now: the one that writeThread left on the bridge and the one
  // just queued. The question counts one of them, and after the disconnect the two carry different
  // texts.
  await question.getByText('1 message it has not read will not reach it.').waitFor();
  expect(await axeFaults(page)).toEqual([]);
  await question.getByRole('button', { name: 'Disconnect' }).click();
  await thread.getByText('Waiting · agent disconnected').waitFor();
  await thread.getByText('Perhaps not read').waitFor();
  // The button is still there after the disconnect, but pressing it leads to a hint and not to
  // another message on its way.
  await thread.getByRole('button', { name: 'Send again' }).click();
  await page.getByText('Connect it again to write to it.').first().waitFor();
  await thread.getByRole('button', { name: 'Connect it another way' }).click();
  await page.getByRole('dialog', { name: 'Connect Harbour Watch another way' }).waitFor();
  await page.keyboard.press('Escape');
  await page.getByRole('button', { name: 'Put away' }).click();
  // The confirmation has a button of the same name, so the search is narrowed to the group that
  // asks.
  await page.getByRole('group').getByRole('button', { name: 'Put away' }).click();
  await thread.getByText('Harbour Watch was put away.').waitFor();
});

/**
 * Time and ids for the store. The tests above may use it although it stands below them, since
 * their bodies run after the whole module was evaluated.
 */
const CLOCK = { now: () => new Date(), newId: () => crypto.randomUUID() };

/**
 * Writes the history in the order the store would see it: agent and connection first, then the
 * completed connection, then messages both ways. The ids that createAgent answers tie the later
 * calls together.
 */
async function writeThread(store: PersistentAgentStore): Promise<void> {
  // The connector is not run here; only its id and capabilities go into the connection.
  const { definition } = scriptedConnector({ id: 'elsewhere', kind: 'bridge' });
  const { agentId, connectionId } = await store.createAgent({
    agent: { displayName: 'Harbour Watch', vendor: 'other' },
    connection: {
      ...{ kind: 'bridge', connectorId: definition.id, connectorVersion: 1, transport: 'relay-http' },
      ...{ credentialId: null, descriptor: definition.capabilities },
    },
  });
  const facts = [
    {
      key: 'paired',
      label: 'Signed in with its code',
      at: new Date().toISOString(),
      status: 'done' as const,
    },
  ];
  await store.completeConnectionCreate(connectionId, {
    ...{ remoteId: 'remote', remote: {}, transport: 'relay-http', inboundCursor: null, relayEpoch: 1 },
    ...{ pairing: null, facts },
  });
  // Takes one message from the queue to the bridge: enqueued, claimed, then settled as on_bridge.
  // It stays in that state until a receipt comes in through hear.
  const write = async (body: string) => {
    const { messageId } = await store.enqueueOutbound(agentId, { kind: 'text', body, links: [] });
    await store.claimOutbound(agentId, new Date());
    await store.settleOutbound(agentId, messageId, {
      state: 'on_bridge',
      acceptedAt: new Date().toISOString(),
    });
    return messageId;
  };
  // Applies a batch with a single message from the agent. The given fields win over the defaults,
  // as they are spread last. With receiptFor the batch also says that the agent has picked up that
  // message of ours.
  const hear = (message: Partial<InboundMessage>, receiptFor?: string) =>
    store.applyInboundBatch(connectionId, {
      ...{
        activity: [],
        observed: [],
        nextCursor: null,
        hasMore: false,
        lastSeenAt: new Date().toISOString(),
      },
      messages: [
        {
          ...{
            remoteEventId: null,
            author: 'agent',
            kind: 'text',
            body: '',
            links: [],
            remoteCreatedAt: null,
          },
          ...message,
        },
      ],
      receipts: receiptFor
        ? [
            {
              localMessageId: receiptFor,
              remoteEventId: null,
              event: 'picked_up',
              at: new Date().toISOString(),
            },
          ]
        : [],
    });
  // The order decides what the page shows. The first message gets a receipt and counts as picked
  // up; the thread is then marked read, so only the two messages after that are new. The last one
  // written gets no receipt and stays on the bridge.
  const first = await write('Tell me when a harbour changes its berths.');
  await hear({ body: 'I read the notices of all 14 harbours twice an hour.' }, first);
  await store.markThreadRead(agentId);
  await hear({
    body: 'Hallvik closes berth 2 from 9 to 20 January. I changed the berth table.',
    links: ['https://hallvik.example/notices'],
    delivery: {
      prUrl: 'https://github.com/tide/water/pull/5',
      summary: 'Move four sailings to berth 3',
      briefId: null,
    },
  });
  await hear({ body: 'The pilot boat moved to Sandvik for the same days.' });
  await write('Good. Do the same for Sandøy, it shares the pilot.');
}

// Covers letting the agent in, writing both ways, and moving it to a new connection that shuts out
// the old one.
test('a person lets an agent in with instructions, and both write to each other', async () => {
  const cloud = await loopbackCloud();
  const { page } = await startApp(await computer(cloud, 'HOM'));
  await page.getByRole('button', { name: 'Settings' }).click();
  await page.getByRole('button', { name: 'In development' }).click();
  await page.getByRole('button', { name: 'See outside agents' }).click();
  await page.getByRole('button', { name: 'Connect an agent' }).last().click();
  const dialog = page.getByRole('dialog', { name: 'Connect an agent' });
  await dialog.getByText('Sign in to halvoran cloud to use the Bridge.').waitFor();
  await dialog.getByRole('button', { name: 'Sign in' }).click();
  await dialog.getByRole('textbox', { name: 'Name', exact: true }).fill('Translator');
  await dialog.getByRole('radio', { name: 'By instructions' }).click();
  expect(await axeFaults(page)).toEqual([]);
  // Enter in the name field sends the form, so no button is needed.
  await dialog.getByRole('textbox', { name: 'Name', exact: true }).press('Enter');

  const card = page.getByRole('region', { name: 'Let Translator in' });
  // Keeps the copied text on the window, where the test can read it, in place of the system's
  // clipboard. A reload would undo this, so both calls of letIn come before it.
  await page.evaluate(() => {
    navigator.clipboard.writeText = async (text) => void Object.assign(window, { copied: text });
  });
  // Does what a person does with the card: copies the instructions and hands them to an agent.
  // Each call needs a card on the page, so it works again only after the agent is connected
  // another way.
  const letIn = async () => {
    await card.getByRole('button', { name: /^Copy/ }).click();
    return agentByBrief(await page.evaluate(() => (window as unknown as { copied: string }).copied));
  };
  const agent = await letIn();
  const thread = page.getByRole('region', { name: 'Messages with Translator' });
  await thread.getByRole('textbox', { name: 'Write to Translator' }).fill('Which languages do you know?');
  await page.keyboard.press('Enter');
  await eventually(() => agent.read()).toContain('Which languages do you know?');
  // The stars must not show: the next line waits for the text as it reads once the bold is
  // rendered.
  await agent.say('Norwegian, **and** English.');
  await thread.getByText('Norwegian, and English.').waitFor();
  await thread.getByText('Picked up').last().waitFor();
  await card.waitFor({ state: 'detached' });

  await page.getByRole('button', { name: 'Connect it another way' }).click();
  const another = page.getByRole('dialog', { name: 'Connect Translator another way' });
  await another.getByRole('radio', { name: 'By instructions' }).click();
  await another.getByRole('button', { name: 'Connect' }).click();
  const moved = await letIn();
  await moved.read();
  await moved.say('I am here now.');
  await thread.getByText(/^Connected anew through/).waitFor();
  // The agent from the first instructions still has its old access. It is asked again and again
  // until the cloud answers 401, since the change need not be there at once.
  await eventually(async () => (await agent.call('/inbox', { id: 'late', text: 'Still me?' })).status).toBe(
    401,
  );
  await page.reload();
  await thread.getByText('Norwegian, and English.').waitFor();
});

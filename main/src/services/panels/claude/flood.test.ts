import { chmodSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test, vi } from 'vitest';
import { claudeLane } from '../../../../../test/agents/claudeLane';
import { temporaryFolder } from '../../../../../test/builders';

// Storing as many as a real flood would take half a minute.
vi.mock('../floodWatch', async (load) => {
  const { FLOODED, FloodWatch } = await load<typeof import('../floodWatch')>();
  class EarlyWatch extends FloodWatch {
    constructor() {
      super(100);
    }
  }
  return { FLOODED, FloodWatch: EarlyWatch };
});

/** A `claude` that takes a message and then talks without end. */
function endlessAgent(): string {
  const program = join(temporaryFolder(), 'claude');
  const response = { subtype: 'success', response: {} };
  writeFileSync(
    program,
    `#!${process.execPath}
const say = (message) => process.stdout.write(JSON.stringify(message) + '\\n');
const talk = () => {
  while (say({ type: 'assistant', message: { role: 'assistant', content: [] } }));
  process.stdout.once('drain', talk);
};
require('readline').createInterface({ input: process.stdin }).on('line', (line) => {
  const { type, request_id } = JSON.parse(line);
  if (type !== 'control_request') return talk();
  const response = { ...${JSON.stringify(response)}, request_id };
  say({ type: 'control_response', response });
});`,
  );
  chmodSync(program, 0o755);
  return program;
}

test('an agent that floods its chat is ended, and the chat says why', async () => {
  const lane = await claudeLane(() => '');
  lane.config.claudeExecutablePath = endlessAgent();
  await lane.chat('go');
  expect(lane.events.error).toMatchObject([{ error: expect.stringContaining('more than 20000 messages') }]);
  expect(lane.manager.processes.size).toBe(0);
});

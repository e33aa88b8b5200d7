/*
 * Checks when a terminal counts as busy, with real time and a scripted model. The first test
 * covers an Enter that leads to no turn, the second a turn that outlasts the agent's own answer
 * because a background agent is still working.
 */
import { setTimeout as wait } from 'node:timers/promises';
import { expect, test } from 'vitest';
import { terminalLane } from '../../../../../../test/agents/terminalLane';
import { eventually } from '../../../../../../test/builders';
import { answersToolCall } from '../../../../../../test/model/scriptedModel';

test('an Enter that begins no turn keeps no session busy', async () => {
  const lane = await terminalLane(() => 'hello');
  const { manager, session } = lane;
  const isAtWork = () => manager.hasTurnInFlightForSession(session.id);
  void lane.open('first');
  await eventually(lane.turns).toEqual([1, 1]);
  for (const line of ['', '!echo tea', '/help']) {
    for (const key of line) {
      manager.sendInput('panel', key);
      await wait(30);
    }
    await wait(300);
    manager.sendInput('panel', '\r');
    // Busy at once, since Enter is taken for a turn before anything confirms it. If nothing does,
    // the guess is dropped 3000 ms after the last output.
    expect(isAtWork()).toBe(true);
    await eventually(isAtWork).toBe(false);
  }
});

test('a terminal is at work as long as an agent that it has sent off', async () => {
  const look = { description: 'look', prompt: 'LOOK AROUND', subagent_type: 'general-purpose' };
  const lane = await terminalLane((request) => {
    const conversation = JSON.stringify(request.body.messages);
    // The background agent knows only its own prompt, while the main conversation holds both
    // texts. Its delay of 3000 ms outlasts the wait of 1000 ms below.
    if (conversation.includes('LOOK AROUND') && !conversation.includes('send somebody')) {
      return { blocks: [{ type: 'text', text: 'seen' }], delayMs: 3000 };
    }
    if (JSON.stringify(request.body.messages?.at(-1)).includes('task-notification')) return 'it is done';
    if (answersToolCall(request)) return 'on its way';
    return [{ type: 'tool', name: 'Agent', input: { ...look, run_in_background: true } }];
  });
  void lane.open('send somebody', { permissionMode: 'ignore' });
  await eventually(() => lane.said()).toContain('on its way');
  await wait(1000); // by then the hook has told of the turn's end
  // The answer is written and yet no end is told: one turn has begun and none has ended.
  expect([lane.manager.hasTurnInFlightForSession(lane.session.id), lane.turns()]).toEqual([true, [1, 0]]);
  await eventually(lane.turns).toEqual([1, 1]);
  expect(lane.said().at(-1)).toBe('it is done');
});

/*
 * Sends each of the six consult schemas, with a sample answer, through the real structured query
 * and expects the sample back unchanged. Only the model is scripted, so the agent in between has
 * to accept both the schema and an input that fits it.
 */
import { expect, test } from 'vitest';
import { realQueries } from '../../../../../test/agents/supervisor';
import { temporaryFolder } from '../../../../../test/builders';
import { answersToolCall, scriptedModel } from '../../../../../test/model/scriptedModel';
import { MONITOR_CONVERSE_SCHEMA } from './chatActions';
import { MONITOR_BLOCKING_ITEMS_SCHEMA, MONITOR_GATE_ESCALATION_SCHEMA } from './gateConsults';
import { MONITOR_LANE_TRIAGE_SCHEMA } from './laneConsults';
import { MONITOR_REVIEW_LOOP_SCHEMA } from './reviewLoopConsults';
import { MONITOR_TRIAGE_SCHEMA } from './triageConsults';

const reason = 'It fits.';

// A schema that the agent does not understand would cost every answer.
test.each([
  ['a message', MONITOR_CONVERSE_SCHEMA, { reply: 'Sure.', action: { kind: 'skip_step', stepId: 'plan' } }],
  ['a step', MONITOR_TRIAGE_SCHEMA, { decision: 'fail', rationale: reason }],
  ['a lane', MONITOR_LANE_TRIAGE_SCHEMA, { verdict: 'accept', reason, followUps: ['Sweep'] }],
  ['a gate', MONITOR_GATE_ESCALATION_SCHEMA, { action: 'recommend', choice: 'approve', rationale: reason }],
  [
    'what holds up the run',
    MONITOR_BLOCKING_ITEMS_SCHEMA,
    { decisions: [{ reviewItemId: 'f1', action: 'pass', rationale: reason }] },
  ],
  [
    'a round of review',
    MONITOR_REVIEW_LOOP_SCHEMA,
    { verdict: 'stop', rationale: reason, setAside: [{ id: 'AR-1', reason }] },
  ],
])('the real agent answers about %s', async (_, schema, input) => {
  // The script has two turns: first it calls the tool with the sample, then, once the request
  // holds the answer to that call, it ends with plain text. Without the distinction it would call
  // the tool again and again.
  const { url } = await scriptedModel((request) =>
    answersToolCall(request) ? 'done' : [{ type: 'tool', name: 'StructuredOutput', input }],
  );
  const { structuredQuery } = realQueries(url);
  expect(await structuredQuery({ prompt: 'Well?', cwd: temporaryFolder(), schema })).toEqual(input);
});

/*
 * Checks how agents become role files for Codex, from the rendered text up to a run that uses
 * them. The first two tests compare rendered TOML, the third follows files through pruning,
 * writing and mending in a temporary folder, and the last lets a scripted model send off a
 * reviewer and looks at what that one was sent.
 */
import { mkdirSync, readdirSync, readFileSync, statSync, utimesSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { WORKFLOW_DEFINITIONS } from '../../../../../shared/workflows/builtInDefinitions';
import { codexLane } from '../../../../../test/agents/codexLane';
import { eventually, recordingLogger, temporaryFolder } from '../../../../../test/builders';
import { answersToolCall } from '../../../../../test/model/scriptedModel';
import { loadBuiltInAgents } from '../../../orchestrator/agents';
import {
  codexAgentRoleModels,
  materializeCodexAgentRoles,
  pruneStaleCodexAgentRoleFiles,
  renderCodexAgentRoleToml,
} from './codexAgentRoles';

const reviewer = {
  name: 'halvoran-code-review',
  description: 'Reviews code',
  systemPrompt: 'Read.\nThen "judge".',
};
const onCodex = { runtime: 'codex-sdk', providerModel: 'gpt-5.5' } as const;

// The last column is the exact text expected after the prompt line. The third row keeps the model
// and changes only the runtime, so the runtime alone must make the model disappear.
test.each([
  ['only its prompt', {}, ''],
  ['the model that it is bound to', onCodex, 'model = "gpt-5.5"\n'],
  ['no model of another agent', { ...onCodex, runtime: 'omp-sdk' } as const, ''],
  ['an effort that Codex knows', { effort: 'high' } as const, 'model_reasoning_effort = "high"\n'],
  ['no effort of another agent', { effort: 'max' } as const, ''],
])('a role has %s', (_, more, settings) => {
  const prompt = 'developer_instructions = "Read.\\nThen \\"judge\\"."\n';
  expect(renderCodexAgentRoleToml({ ...reviewer, ...more })).toBe(prompt + settings);
});

test('any prompt stays what it is, but for halves of characters', () => {
  const text = `C:\\new """ ''' \r\n\t\f\u0007\0 🌱 茶 e\u0301 \u007f\u2028 `;
  // The hyphen parts the two surrogates of 🌱, which leaves each without its partner. Both are
  // expected back as U+FFFD, while the whole 🌱 in `text` has to survive.
  const toml = renderCodexAgentRoleToml({ ...reviewer, systemPrompt: `${text}\ud83c-\udf31` });
  // oxlint-disable-next-line no-control-regex -- none of them may stand in a file
  expect(toml.trimEnd()).not.toMatch(/[\u0000-\u001f\u007f]/);
  // Without the key, what is left must be a string that JSON reads as well. This holds only
  // because this role has no model or effort line after the prompt.
  expect(JSON.parse(toml.replace('developer_instructions = ', ''))).toBe(`${text}\ufffd-\ufffd`);
});

test('a role lies in a file of its own, which is mended and pruned', () => {
  const folder = temporaryFolder();
  const day = 24 * 60 * 60_000;
  const now = Date.now();
  // Ages in days. The two of 8 go and the one of 6 stays, so the limit lies between; the notes
  // stay at 30 because their name lacks the prefix.
  const ages = {
    'halvoran-old.toml': 8,
    'halvoran-old.toml.1-2.tmp': 8,
    'halvoran-new.toml': 6,
    'notes.toml': 30,
  };
  for (const [name, days] of Object.entries(ages)) {
    writeFileSync(join(folder, name), '');
    utimesSync(join(folder, name), new Date(now - days * day), new Date(now - days * day));
  }
  mkdirSync(join(folder, 'halvoran-folder.toml'));
  expect(pruneStaleCodexAgentRoleFiles(folder, undefined, now)).toBe(2);
  expect(readdirSync(folder).sort()).toEqual(['halvoran-folder.toml', 'halvoran-new.toml', 'notes.toml']);

  const agents = [reviewer, { ...reviewer, name: 'halvoran-tests', ...onCodex }];
  const roles = materializeCodexAgentRoles(agents, folder);
  const models = { 'halvoran-code-review': null, 'halvoran-tests': 'gpt-5.5' };
  expect(codexAgentRoleModels(agents, roles)).toEqual(models);
  const { config_file: file = '' } = roles['halvoran-code-review'] ?? {};
  writeFileSync(file, ''); // the power went out
  materializeCodexAgentRoles(agents, folder);
  expect(readFileSync(file, 'utf8')).toBe(renderCodexAgentRoleToml(reviewer));
  // A file put in place of the old one would have another inode, so an equal number shows that it
  // was not replaced.
  const { ino } = statSync(file);
  materializeCodexAgentRoles(agents, folder);
  expect(statSync(file).ino).toBe(ino); // what is right is not written again

  const logger = recordingLogger();
  expect(pruneStaleCodexAgentRoleFiles(join(folder, 'nowhere'), logger)).toBe(0);
  expect(logger.lines.join()).toContain('could not list');
});

test('who leads a run hands work to its agents', async () => {
  const codex = await codexLane((request) => {
    const said = JSON.stringify(request.body.input);
    // One script answers both agents. The reviewer's input holds the message without the call, and
    // gets 'Good tea.'; the leader's holds its own spawn_agent call as well, and gets the closing
    // words. Its first request has neither and falls through to the tool call.
    if (said.includes('Look at tea')) return said.includes('spawn_agent') ? 'It is reviewed.' : 'Good tea.';
    if (answersToolCall(request)) return 'It is reviewed.';
    const input = { message: 'Look at tea', agent_type: 'halvoran-code-review' };
    return [{ type: 'tool', namespace: 'multi_agent_v1', name: 'spawn_agent', input }];
  });
  const steps = JSON.stringify(WORKFLOW_DEFINITIONS.sprint);
  codex.db.prepare("UPDATE workflows SET spec_json = ? WHERE id = 'flow'").run(steps);
  const runId = codex.addRun();
  await codex.chat('Have it reviewed', { panelId: runId, sessionId: runId, runId });
  // One line is enough and avoids line breaks, which are escaped in the stringified input.
  const [firstLine = ''] = loadBuiltInAgents().get('code-review')?.systemPrompt.split('\n') ?? [];
  const heardByReviewer = () =>
    codex.model.requests
      .map(({ body }) => JSON.stringify(body.input))
      .filter((text) => text.includes('Look at tea') && !text.includes('spawn_agent'));
  // Polled, since the reviewer's request need not have arrived when the chat returns. The list
  // must hold exactly one.
  await eventually(heardByReviewer).toEqual([expect.stringContaining(firstLine)]);
});

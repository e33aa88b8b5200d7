/*
 * Checks the rules by which an OMP process is found, started and answered, mostly through
 * functions that take text or plain objects and give back a verdict. Where a program is needed, a
 * small script in a temporary folder or a mocked client takes the place of the real one. The
 * tables pair an input with its expected result, and their first column often completes the title
 * of the test. The tests share no state apart from the `dialog` helper, so their order does not
 * matter.
 */
import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test, vi } from 'vitest';
import { HALVORAN_MCP_TOOL_NAMES } from '../../../../../shared/agents';
import { temporaryFolder } from '../../../../../test/builders';
import type { EffectiveAgent } from '../../../orchestrator/agents';
import { composePiConfigFiles } from './configOverlay';
import { OmpApprovalBridge, toOmpResponse, toQuestionPayload } from './dialogBridges';
import { halvoranOmpMcpToolNames, toOmpToolName } from './gateConfig';
import { detectOmpAvailability, ompNotAvailableMessage } from './ompAvailability';
import { OmpModelCatalogProbe } from './ompModelCatalog';
import { evaluateOmpVersionPolicy, supportsConfigurableHandlerTimeout } from './ompVersion';
import type { OmpUiRequest } from './rpc';
import { assertOmpSdkSpawnFlags, buildOmpSpawnPlan, fileSegment, type OmpSpawn } from './spawnPlan';

test.each([
  ['omp/17.3.5', { ok: true, aboveTested: false }, true],
  ['omp/17.2.15', { ok: true, aboveTested: false }, false],
  ['omp/18.2.4\n', { ok: true, aboveTested: true }, true],
  ['17.2.14', { ok: false, reason: 'below-floor' }, false],
  ['unknown', { ok: false, reason: 'unparseable' }, false],
])('of the version "%s" we think %j', (printed, verdict, waitsForPeople) => {
  expect(evaluateOmpVersionPolicy(printed)).toEqual(verdict);
  expect(supportsConfigurableHandlerTimeout(printed)).toBe(waitsForPeople);
});

test.each([
  ['nothing', undefined, 'omp executable not found in PATH', 'Install OMP with'],
  ['an old one', '#!/bin/sh\necho omp/17.2.0', 'older than the minimum supported version 17.2.15', 'too old'],
  ['one without its interpreter', '#!/usr/bin/env bunn', 'bunn', 'OMP WAS found'],
])('of %s people read what to do', async (_, script, reason, advice) => {
  // Without a script the path stays undefined, so detection turns to `find`, which returns null
  // here. An `omp` installed on the machine running the test therefore cannot change the result.
  const path = script && join(temporaryFolder(), 'omp');
  if (path) writeFileSync(path, script, { mode: 0o755 });
  const { available, error = '' } = await detectOmpAvailability(path, { find: () => null });
  expect(available).toBe(false);
  expect(error).toContain(reason);
  expect(ompNotAvailableMessage(error)).toContain(advice);
});

test.each([
  ['Bash', 'bash'],
  [' TodoWrite ', 'todo'],
  ['LS', 'glob'],
  ['mcp__halvoran__halvoran_create_task', 'mcp__halvoran_create_task'],
  ['mcp__Halvoran-Extra__do_thing', 'mcp__halvoran_extra_do_thing'],
  ['mcp__s3', 'mcp__s'],
  ['mcp__*', 'mcp__server'],
])('OMP calls %j %j', (name, ofOmp) => {
  expect(toOmpToolName(name)).toBe(ofOmp);
});

// The conversion loses digits and punctuation, so two names such as `tool_1` and `tool_2` would
// both end as `tool`. A set smaller than the list would mean that the gate can no longer tell two
// tools apart.
test('each tool of ours has a name of its own in OMP', () => {
  expect(new Set(halvoranOmpMcpToolNames()).size).toBe(HALVORAN_MCP_TOOL_NAMES.length);
});

const dialog = (method: string, more = {}): OmpUiRequest => ({
  type: 'extension_ui_request',
  id: '1',
  method,
  ...more,
});

// The same approval dialog gets opposite answers depending on whether the gate is verified,
// because only then has the call already been judged. An unknown method is cancelled and not left
// open, while a mere notice gets no response.
test.each([
  [
    'about a tool that the gate let through',
    dialog('select', { title: 'Allow tool: bash\nls' }),
    true,
    { value: 'Approve' },
  ],
  [
    'about a tool before there is a gate',
    dialog('select', { title: 'Allow tool: bash' }),
    false,
    { value: 'Deny' },
  ],
  ['that nobody knows', dialog('hologram'), true, { cancelled: true }],
  ['that only tells something', dialog('setStatus'), true, undefined],
])('a dialog %s is settled at once', (_, request, isGateVerified, answer) => {
  const respond = vi.fn();
  const bridge = new OmpApprovalBridge({
    respond,
    isGateVerified: () => isGateVerified,
    onSurfacedError: () => {},
    onQuestionRequest: () => expect.unreachable(),
  });
  bridge.handleUiRequest(request);
  // An undefined answer means an empty list of calls, so the test also fails when a response is
  // sent to a dialog that expects none.
  const answers = answer ? [[{ type: 'extension_ui_response', id: '1', ...answer }]] : [];
  expect(respond.mock.calls).toEqual(answers);
});

test('a dialog reads like any other question, and its answer fits the dialog', () => {
  const options = ['/blog', 'Other (type your own)'];
  // The entry `Other (type your own)` is missing from the expected options, and only `/blog`
  // remains as a choice.
  expect(toQuestionPayload(dialog('select', { title: 'Which link?', options }))).toEqual({
    ...{ header: 'Choose', question: 'Which link?', multiSelect: false },
    options: [{ label: '/blog' }],
  });
  const confirm = dialog('confirm', { title: 'Confirm', message: ' Go on? ' });
  expect(toQuestionPayload(confirm).question).toBe('Go on?');
  // Case and surrounding blanks do not matter, so ` confirm` still confirms. No answer at all is a
  // cancellation, which is distinct from a no.
  const answers = [' confirm', 'Cancel', undefined].map((answer) => toOmpResponse(confirm, answer));
  expect(answers).toMatchObject([{ confirmed: true }, { confirmed: false }, { cancelled: true }]);
});

// Blank entries vanish and our file appears once, at the end. The last row splits into an empty
// part, a blank, `/a.yml`, another empty part and `/ours`, of which two remain.
test.each([
  [undefined, '/ours'],
  ['/a.yml:/b.yml', '/a.yml:/b.yml:/ours'],
  [': :/a.yml::/ours', '/a.yml:/ours'],
])('beside the user’s settings %j OMP reads ours last', (users, all) => {
  expect(composePiConfigFiles(users, '/ours')).toBe(all);
});

test('models that several vendors offer under one name stay apart, and a failure is asked about again', async () => {
  const rows = ['anthropic', 'bedrock'].map((provider) => ({ provider, id: 'haiku', name: 'Haiku' }));
  // Only the first call rejects. The second `getCatalog` can succeed only if the probe has not
  // kept the failure.
  const getAvailableModels = vi.fn().mockRejectedValueOnce(new Error('no network')).mockResolvedValue(rows);
  const handshake = vi.fn().mockResolvedValue({});
  const createClient = vi.fn(() => ({
    start: () => {},
    stop: async () => {},
    handshake,
    getAvailableModels,
  }));
  const probe = new OmpModelCatalogProbe({ createClient, resolveExecutablePath: async () => 'omp' });
  await expect(probe.getCatalog()).rejects.toThrow('no network');
  const { models } = await probe.getCatalog();
  expect(models.map(({ id }) => id)).toEqual(['anthropic/haiku', 'bedrock/haiku']);
  expect(createClient).toHaveBeenLastCalledWith(
    expect.objectContaining({ args: expect.arrayContaining(['--no-extensions', '--no-skills']) }),
  );
});

test('a process fits the next turn until something changes that it was started with', () => {
  const identity = {
    panelId: 'p',
    sessionId: 's',
    runId: 'r',
    spawnKey: 'p',
    worktreePath: temporaryFolder(),
  };
  const options = { ...identity, prompt: 'Go', model: 'anthropic/haiku' };
  const spawn: OmpSpawn = {
    ...{
      identity,
      options,
      mode: 'default',
      isInPlace: false,
      isTrusted: true,
      overlays: [],
      environment: {},
    },
    toolServer: { orchSocketPath: '/s', bridgeScriptPath: '/b', nodeExecutablePath: '/n' },
    roles: [{ agentKey: 'implement', systemPrompt: 'Work.', description: 'Works' } as EffectiveAgent],
    executable: { path: '/omp', version: '17.3.5' },
    ...{ gatePath: '/gate.mjs', sessionDir: '/sessions' },
  };
  const fingerprintOf = (change: Partial<OmpSpawn>) => buildOmpSpawnPlan({ ...spawn, ...change }).fingerprint;
  const usual = fingerprintOf({});
  // A new prompt or a session to resume leaves the fingerprint as it was, so neither calls for a
  // new process.
  expect(fingerprintOf({ options: { ...options, prompt: 'Go on', resumeSessionId: '/a.jsonl' } })).toBe(
    usual,
  );
  const changes: Partial<OmpSpawn>[] = [
    { options: { ...options, model: 'anthropic/opus' } },
    { mode: 'auto' },
    { roles: [] },
    { isTrusted: false },
    { instructions: 'Be brief.' },
  ];
  // The set must hold six fingerprints, the usual one and five changed ones. This also catches two
  // different changes that lead to the same value.
  expect(new Set([usual, ...changes.map(fingerprintOf)]).size).toBe(changes.length + 1);
});

test('no agent starts without its gate, and no id leaves its folder', () => {
  expect(() => assertOmpSdkSpawnFlags(['--approval-mode', '--no-extensions', '--no-skills'])).toThrow(
    'dropped required flag(s) -e, --session-dir',
  );
  // Separators turn into hyphens, leading dots and slashes go, and an id of which nothing is left
  // becomes `panel`. No result can therefore climb out of the folder it is joined to.
  expect(['run:a/b', '../x', '..'].map(fileSegment)).toEqual(['run-a-b', 'x', 'panel']);
});

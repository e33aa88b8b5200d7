/*
 * Checks what is put before a workflow prompt when the runtime differs from the one it was written
 * for. One table lists the contexts that need an adapter text and which text that is; the other
 * lists those in which the prompt must come back unchanged.
 */
import { expect, test } from 'vitest';
import { type PromptRenderContext, renderWorkflowPromptForRuntime } from './runtimeEnvelopes';

const workflowPrompt = { prompt: 'STEP', systemPromptAppend: 'APPEND' };
const render = (context?: PromptRenderContext) => renderWorkflowPromptForRuntime(workflowPrompt, context);

/**
 * `as const` keeps the literal types, without which the spread contexts would not fit
 * `PromptRenderContext`.
 */
const codex = { provider: 'codex', runtime: 'codex-sdk' } as const;
const pi = { provider: 'pi', runtime: 'pi-sdk' } as const;
const delegating = 'delegate with `spawn_agent`';
const performing = 'This step runs its `halvoran-*` role DIRECTLY';

test.each<[string, PromptRenderContext, string]>([
  ['a Codex agent that leads a run', { ...codex, turnKind: 'launch' }, delegating],
  ['a Codex agent of one step', { ...codex, turnKind: 'programmatic-step' }, delegating],
  [
    'a Codex role that does a step itself',
    { ...codex, turnKind: 'programmatic-step', stepDispatch: 'direct' },
    performing,
  ],
  ['a whole run, which no role does', { ...codex, turnKind: 'launch', stepDispatch: 'direct' }, delegating],
  [
    'pi, which has no sub-agents',
    { ...pi, turnKind: 'programmatic-step' },
    "perform that role's work yourself, in this turn",
  ],
])('%s is told how its runtime differs, before the prompt itself', (_, context, told) => {
  const { prompt, systemPromptAppend } = render(context);
  // `[^]*` also matches line breaks, and without the m flag the anchors mean the whole prompt:
  // adapter first, then a blank line, then STEP.
  expect(prompt).toMatch(/^# Runtime adapter: \w+\n[^]*\n\nSTEP$/);
  // Delegating and performing exclude each other, so at most one may appear. For pi both lists are
  // empty.
  expect([delegating, performing].filter((text) => prompt.includes(text))).toEqual(
    [delegating, performing].filter((text) => text === told),
  );
  expect(prompt).toContain(told);
  expect(systemPromptAppend).toBe('APPEND');
});

test.each<[string, PromptRenderContext | undefined]>([
  ['the prompt was written for its runtime', undefined],
  [
    'a step runs on Claude',
    { provider: 'claude', runtime: 'claude-sdk', turnKind: 'programmatic-step', stepDispatch: 'direct' },
  ],
  ['a person writes into a run', { ...codex, turnKind: 'nudge' }],
  ['a conversation goes on', { ...pi, turnKind: 'resume' }],
])('nothing is put before a prompt when %s', (_, context) => {
  // Whole-object equality covers the system prompt as well.
  expect(render(context)).toEqual(workflowPrompt);
});

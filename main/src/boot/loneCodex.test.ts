/*
 * Checks that supervision, session summaries and document revisions get their answers from Codex
 * when Claude is not allowed. The helper sets up a Codex lane with one fixed answer and builds all
 * three askers on it. Each test then asks its questions and compares what comes back with that
 * answer.
 */
import { expect, onTestFinished, test } from 'vitest';
import { setAgentProviderAccessResolver } from '../../../shared/agents';
import { codexLane } from '../../../test/agents/codexLane';
import { temporaryFolder } from '../../../test/builders';
import { makeRevisionQuery } from '../orchestrator/feedback';
import { makeSessionSummarizer } from '../orchestrator/sessionSummary';
import { askLoneCodex } from './loneCodex';
import { createSupervisorQueries } from './supervisorQueries';

/** What the program asks agents on its own account, where nobody has Claude and Codex answers with this. */
async function questions(answer: object) {
  const codex = await codexLane(() => JSON.stringify(answer));
  // The resolver is global to the process, so it is reset when the test ends; otherwise later
  // tests would also find Claude switched off.
  setAgentProviderAccessResolver((provider) => provider === 'codex');
  onTestFinished(() => setAgentProviderAccessResolver(null));
  // Only the two members that `findLoneCodex` reads are given, hence the cast.
  const services = { configManager: codex.configManager, codexSdkManager: codex.manager } as never;
  const deps = {
    askCodex: (question: Parameters<typeof askLoneCodex>[1]) => askLoneCodex(services, question),
    // Rejects on purpose: if an asker turned to Claude, it could not get its answer from there.
    askClaude: () => Promise.reject(new Error('Nobody has Claude.')),
    claudeExecutablePath: () => undefined,
    modelId: 'haiku',
    signal: new AbortController().signal,
  };
  return {
    supervisor: createSupervisorQueries(services),
    summarize: makeSessionSummarizer(deps),
    revise: makeRevisionQuery(deps),
  };
}

test('a run is supervised by Codex where nobody has Claude', async () => {
  const { structuredQuery, textQuery } = (await questions({ reply: 'It waits for you.' })).supervisor;
  const question = { prompt: 'How is it going?', cwd: temporaryFolder() };
  const schema = { type: 'object', required: ['reply'], properties: { reply: { type: 'string' } } };
  expect(await structuredQuery({ ...question, schema })).toEqual({ reply: 'It waits for you.' });
  // Codex answers with JSON here even when plain text is asked for, so the sentence is looked for
  // inside the text.
  expect(await textQuery(question)).toContain('It waits for you.');
});

test('so is a session summed up, and a document revised', async () => {
  // One answer carries the fields of both askers. The summarizer reads its summary from it, and
  // the revision must return the document alone.
  const answer = {
    summary: 'The port is open.',
    history_sentences: ['Asked for a port.'],
    revisedDocument: '# Port',
  };
  const { summarize, revise } = await questions(answer);
  const segments = [
    [{ id: 1, role: 'user' as const, content: 'Open a port.', timestamp: '2026-07-16 09:00:00' }],
  ];
  // Without a previous summary, the summarizer has just this one segment to work from.
  expect(await summarize({ previousSummary: '', segments })).toMatchObject({ summary: 'The port is open.' });
  expect(await revise({ prompt: 'Name the port.' } as never)).toEqual({ revisedDocument: '# Port' });
});

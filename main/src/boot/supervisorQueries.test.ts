/*
 * Checks that both supervisor queries are answered by Codex when the access resolver admits no
 * other provider. The lane is scripted with one fixed JSON reply, which the structured query must
 * return parsed.
 */
import { expect, onTestFinished, test } from 'vitest';
import { setAgentProviderAccessResolver } from '../../../shared/agents';
import { codexLane } from '../../../test/agents/codexLane';
import { temporaryFolder } from '../../../test/builders';
import { createSupervisorQueries } from './supervisorQueries';

test('a run is supervised by Codex where nobody has Claude', async () => {
  const codex = await codexLane(() => '{"reply":"It waits for you."}');
  setAgentProviderAccessResolver((provider) => provider === 'codex');
  // The resolver is shared by the whole module, so it goes back to null afterwards; otherwise
  // later tests in the same process would still find only Codex admitted.
  onTestFinished(() => setAgentProviderAccessResolver(null));
  const services = { configManager: codex.configManager, codexSdkManager: codex.manager };
  const { structuredQuery, textQuery } = createSupervisorQueries(services as never);
  const question = { prompt: 'How is it going?', cwd: temporaryFolder() };
  const schema = { type: 'object', required: ['reply'], properties: { reply: { type: 'string' } } };
  expect(await structuredQuery({ ...question, schema })).toEqual({ reply: 'It waits for you.' });
  expect(await textQuery(question)).toContain('It waits for you.');
});

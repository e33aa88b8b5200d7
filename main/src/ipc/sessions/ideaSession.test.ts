/*
 * Follows the opening of an idea session from the request to the stored session, its chat panel
 * and its git branch. ideaPage starts a chat program with one idea in it and offers open, which
 * sends the request, and liveSessions, which shows what was left behind. The naming rules are
 * tested apart, by calling resolveIdeaSessionIdentity on a bare migrated database. Both ways share
 * insertIdea.
 */
import type { Database } from 'better-sqlite3';
import { expect, onTestFinished, test, vi } from 'vitest';
import type { AppConfig } from '../../../../shared/types/config';
import type { OpenIdeaSessionRequest } from '../../../../shared/types/ideaSession';
import { insertRow, migratedDatabase, projectWithSession } from '../../../../test/builders';
import { chatProgram } from '../../../../test/builders/chatProgram';
import { resolveIdeaSessionIdentity } from '../../services/sessions/ideaSession';

function insertIdea(db: Database, projectId: number, idea: object = {}): void {
  // Board and stage ids follow from the project id: project 1 gives board-1-default and
  // stage-board-1-default-1.
  const board_id = `board-${projectId}-default`;
  const place = { project_id: projectId, board_id, stage_id: `stage-${board_id}-1` };
  // The overrides are spread last, so a test can replace any column, the id included.
  insertRow(db, 'ideas', { id: 'idea', ...place, ref: 'IDEA-009', title: 'Tea', ...idea });
}

/** A project with an idea, for people who may use Claude. */
async function ideaPage(settings: Partial<AppConfig> = {}) {
  vi.stubEnv('ANTHROPIC_API_KEY', 'key');
  onTestFinished(() => void vi.unstubAllEnvs());
  // The path of the running Node binary names a file that is sure to exist. Settings come after it
  // and may override it.
  const program = await chatProgram({}, { claudeExecutablePath: process.execPath, ...settings });
  const { ask, databaseService, project } = program;
  const db = databaseService.getDb();
  insertIdea(db, project.id);
  const open = async (request: Partial<OpenIdeaSessionRequest> = {}) => {
    const wanted = { projectId: project.id, ideaId: 'idea', ...request };
    const answer = await ask('sessions:open-idea-session', wanted as OpenIdeaSessionRequest);
    // Failures come back as the bare error text, so tests can compare a refusal directly with a
    // string.
    return answer.success ? answer.data! : answer.error;
  };
  // A null in archived counts as not archived.
  const liveSessions = () =>
    db.prepare('SELECT id, name, substrate FROM sessions WHERE COALESCE(archived, 0) = 0').all();
  return { ...program, db, open, liveSessions };
}

/**
 * What open yields on success, with the error text taken out of the union. Tests cast to it where
 * they expect a home.
 */
type Opened = Exclude<Awaited<ReturnType<Awaited<ReturnType<typeof ideaPage>>['open']>>, string>;

test('an idea has one home, with a chat in which nobody has spoken yet', async () => {
  const { open, liveSessions, panelManager, services, databaseService, db } = await ideaPage();
  const home = (await open()) as Opened;
  expect(liveSessions()).toEqual([{ id: home.sessionId, name: 'IDEA-009 · idea', substrate: 'sdk' }]);
  expect(panelManager.getPanel(home.claudePanelId)).toMatchObject({ type: 'claude', title: 'Chat' });
  expect(databaseService.getConversationMessages(home.sessionId)).toEqual([]);
  expect(services.claudeCodeManager.isPanelRunning(home.claudePanelId)).toBe(false);
  db.exec("UPDATE ideas SET decomposed_at = 'now'"); // its tasks are under way
  expect(await open()).toEqual(home);

  // Losing the chat must not cost the idea its home: the session stays the same and gets a new
  // panel.
  await panelManager.deletePanel(home.claudePanelId);
  const again = (await open()) as Opened;
  expect(again).toMatchObject({
    sessionId: home.sessionId,
    claudePanelId: expect.not.stringMatching(home.claudePanelId),
  });
  const heard = await services.chats.send(panelManager.getPanel(again.claudePanelId)!, {
    text: 'Hi',
    id: '1',
  });
  expect(heard).toEqual({ queued: false }); // the new chat is known to those who run it

  // An archived home is not revived; the next opening makes another session.
  databaseService.archiveSession(home.sessionId);
  expect(((await open()) as Opened).sessionId).not.toBe(home.sessionId);
});

test('whoever opens an idea at the same moment comes to the same home', async () => {
  const { open, liveSessions, repository } = await ideaPage();
  // Both requests start before either has finished. A second home would show as different ids,
  // another live session or a third branch.
  const [first, second] = await Promise.all([open(), open()]);
  expect(second).toEqual(first);
  expect(liveSessions()).toHaveLength(1);
  expect(await repository.branches()).toHaveLength(2); // main, and that of the home
});

test('an idea that cannot be talked about says why, and nothing is made', async () => {
  const { open, db, project, liveSessions } = await ideaPage();
  insertIdea(db, project.id, { id: 'old', ref: 'IDEA-001', archived_at: 'now' });
  expect(await open({ ideaId: 'old' })).toBe('Idea old is archived and can no longer open an idea session.');
  expect(await open({ ideaId: 'none' })).toBe('Idea none not found.');
  expect(await open({ projectId: 99 })).toBe(
    'Idea idea belongs to a different project and cannot own a session in this one.',
  );
  expect(await open({ ideaId: '' })).toMatch(/^sessions:open-idea-session: ideaId /);
  // Checked after all the refusals, so a session left behind by any one of them would be noticed.
  expect(liveSessions()).toEqual([]);
});

test('without Claude there is no new home', async () => {
  const { open, liveSessions } = await ideaPage({ agentProviderAccess: { claude: false } });
  expect(await open()).toBe(
    'Idea sessions require Claude. Switch it on under Settings → Integrations to continue.',
  );
  expect(liveSessions()).toEqual([]);
});

// The ref is preferred, and the title steps in when it is blank. Slashes can be displayed but
// leave nothing for the name hint, which becomes idea-session. The long title is shown as 39
// characters and an ellipsis, while its hint comes out at 32 characters.
test.each([
  [{}, 'idea-009', 'IDEA-009 · idea'],
  [{ ref: '', title: ' ///' }, 'idea-session', '/// · idea'],
  [{ ref: '', title: '' }, 'idea-session', 'idea'],
  [
    { ref: '', title: 'A very long idea title that will absolutely be truncated here' },
    'a-very-long-idea-title-that-will',
    'A very long idea title that will absolu… · idea',
  ],
])('the home of %j is called %s', (idea, nameHint, displayName) => {
  const db = migratedDatabase();
  insertIdea(db, projectWithSession(db).project.id, idea);
  expect(resolveIdeaSessionIdentity(db, 'idea')).toEqual({ nameHint, displayName });
});

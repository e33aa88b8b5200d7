/*
 * Registers several small groups of request handlers on a page made for tests and asks them as the
 * window would. Each test builds its own page and looks at the whole answer, so the form of
 * success and failure is checked along with the data.
 */
import { readFileSync } from 'node:fs';
import { dirname } from 'node:path';
import { expect, test, vi } from 'vitest';
import { migratedDatabaseService, recordingLogger } from '../../../test/builders';
import { pageRequests } from '../../../test/builders/pageRequests';
import { addSessionLog, cleanupSessionLogs, MAX_LOG_BYTES, MAX_LOG_ENTRIES } from '../services/sessionLogs';
import type { ShellWindow } from '../shell';
import { getHalvoranSubdirectory } from '../utils/halvoranDirectory';
import { registerDialogHandlers } from './dialog';
import { registerIdeaAttachmentHandlers } from './ideaAttachments';
import { setupLogHandlers } from './logs';
import { registerModelHandlers } from './models';
import { registerTelemetryHandlers } from './telemetry';
import { registerUIStateHandlers } from './uiState';

test('the user picks one file or folder, or none', async () => {
  const page = pageRequests();
  // The handlers get a function and not the window itself, so one registration serves both the
  // time before there is a window and the time after.
  let window: ShellWindow | null = null;
  // Two paths come back from the dialog, but only the first may reach the page.
  const showOpenDialog = vi.fn().mockResolvedValue({ canceled: false, filePaths: ['/a', '/b'] });
  const logger = recordingLogger();
  registerDialogHandlers(page, { getMainWindow: () => window, desktop: { showOpenDialog }, logger });
  expect(await page.ask('dialog:open-file')).toEqual({ success: false, error: 'No main window available' });

  window = {} as ShellWindow;
  expect(await page.ask('dialog:open-directory', { title: 'Add a project' })).toEqual({
    success: true,
    data: '/a',
  });
  expect(showOpenDialog).toHaveBeenCalledWith(window, {
    title: 'Add a project',
    properties: ['openDirectory'],
  });
  // Closing the dialog without a choice is a success with `null`. Only a dialog that throws is a
  // failure, and then the page gets a fixed text instead of 'No display'.
  showOpenDialog.mockResolvedValue({ canceled: true, filePaths: [] });
  expect(await page.ask('dialog:open-file')).toEqual({ success: true, data: null });
  showOpenDialog.mockRejectedValue(new Error('No display'));
  expect(await page.ask('dialog:open-file')).toEqual({ success: false, error: 'Failed to open file dialog' });
});

test('the page counts uses, and nothing else gets through', () => {
  const track = vi.fn();
  let listener: (event: never, ...args: never[]) => void = () => {};
  registerTelemetryHandlers({ on: (_channel, added) => ((listener = added), () => {}) }, track);
  for (const payload of [
    null,
    'click',
    { eventName: 7 },
    { eventName: 'opened', properties: { tab: 'diff' } },
  ]) {
    listener(undefined as never, payload as never);
  }
  // Of the four payloads only the last is an object with a string as `eventName`. The others are
  // dropped without an error, as a throw would have ended the loop.
  expect(track.mock.calls).toEqual([['opened', { tab: 'diff' }]]);
});

test('the sidebar comes back as it was', async () => {
  const databaseService = migratedDatabaseService();
  const page = pageRequests();
  registerUIStateHandlers(page, { databaseService, logger: recordingLogger() });
  // The order is part of what is saved: 3 before 1 must come back as 3 before 1.
  await page.ask('ui-state:save-expanded', [3, 1]);
  expect(await page.ask('ui-state:get-expanded')).toEqual({
    success: true,
    data: { expandedProjects: [3, 1] },
  });
});

test('the log of a session keeps its newest entries, by number and by length', async () => {
  const page = pageRequests();
  setupLogHandlers(page);
  const messages = async () => {
    const answer = await page.ask('sessions:get-logs', 'talkative');
    // A failed answer and one without data both count as no messages.
    return (answer.success && answer.data?.map(({ message }) => message)) || [];
  };
  // The loop runs one past the limit, from 0 to `MAX_LOG_ENTRIES`, so exactly the entry '0' has to
  // go.
  for (let entry = 0; entry <= MAX_LOG_ENTRIES; entry += 1)
    addSessionLog('talkative', 'info', `${entry}`, 'Script');
  const kept = await messages();
  expect([kept.length, kept[0], kept.at(-1)]).toEqual([MAX_LOG_ENTRIES, '1', `${MAX_LOG_ENTRIES}`]);
  // Two of these messages fill the length limit. The third therefore drives out 'a' along with all
  // the short numbers, long before the limit on entries matters. Below, `[letter]` takes the first
  // character of each message.
  for (const letter of 'abc') addSessionLog('talkative', 'info', letter.repeat(MAX_LOG_BYTES / 2), 'Script');
  expect((await messages()).map(([letter]) => letter)).toEqual(['b', 'c']);
  cleanupSessionLogs('talkative');
  expect(await messages()).toEqual([]);
});

test('files of an idea are kept under ids, in one folder of the idea', async () => {
  const page = pageRequests();
  registerIdeaAttachmentHandlers(page);
  // The content is three bytes long, which is the `size` expected below, and is read back from the
  // disk as 'hi!'.
  const dataUrl = 'data:x;base64,aGkh';
  const save = (ownerKey: string, name: string, type = 'image/jpeg') =>
    page.ask('ideas:save-attachments', ownerKey, [{ name, type, dataUrl }]);
  // Both saves run at the same time with the same owner and name, so neither may overwrite the
  // other: the name stays, the path differs.
  const [[first], [second]] = await Promise.all([save('ide_1', 'Shot.png'), save('ide_1', 'Shot.png')]);
  expect(first).toMatchObject({ name: 'Shot.png', type: 'image/jpeg', size: 3 });
  expect(second?.path).not.toBe(first?.path);
  expect(readFileSync(first?.path ?? '', 'utf8')).toBe('hi!');
  expect((await save('ide_1', ''))[0]?.name).toMatch(/^[0-9a-f-]{36}\.jpeg$/);
  // The ending comes from the file name where it has one: Plan.docx stays .docx whatever the type
  // says.
  expect((await save('ide_1', 'Plan.docx', 'application/vnd.ms-word'))[0]?.path).toMatch(/\.docx$/);

  const ideas = getHalvoranSubdirectory('artifacts', 'ideas');
  // The owner key names a folder. Of '../../etc' only `etc` is left, directly under the ideas
  // folder, so the key cannot lead out of it.
  const folders = await Promise.all(
    ['', '../../etc'].map(async (key) => dirname((await save(key, 'x'))[0]!.path)),
  );
  expect(folders).toEqual([`${ideas}/unknown`, `${ideas}/etc`]);
});

test("each provider's models come from its own list", async () => {
  const page = pageRequests();
  const catalog = { models: [{ id: 'opus-next', label: 'Opus Next' }], defaultModel: null };
  // Claude's list is emptied while Codex keeps one model, so an answer from the wrong provider
  // would show.
  const claudeModelCatalogService = { getCatalog: async () => ({ ...catalog, models: [] }) };
  const seam = async () => {};
  const codexSdkManager = {
    setHalvoranMcpRuntimeConfig: seam,
    setApprovalRouterProvider: seam,
    setQuestionRouterProvider: seam,
    abortInFlightTurn: seam,
    detectChatGptAccount: seam,
    readRateLimits: seam,
    getCodexModelCatalog: async () => catalog,
  };
  const logger = recordingLogger();
  registerModelHandlers(page, { claudeModelCatalogService, codexSdkManager, logger });
  expect(await page.ask('models:get-catalog', 'codex')).toEqual({ success: true, data: catalog });
  expect(await page.ask('models:get-catalog', 'claude')).toMatchObject({ data: { models: [] } });
  // Every plain object inherits `toString`, so a bare lookup by provider name would find something
  // here. It has to be refused like any unknown name.
  expect(await page.ask('models:get-catalog', 'toString' as never)).toMatchObject({ success: false });
});

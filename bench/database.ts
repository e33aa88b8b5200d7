/** What a start and a long chat cost, each against a baseline of the same run. */
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { DatabaseService } from '../main/src/database/database';
import { median, repeat, report, time } from './tools/measure';

/**
 * Times the database service on files in a temporary folder. The first measurement compares
 * opening new files with opening one that exists; the second fills chats of different length and
 * compares reads from them. Each opens and closes its own service, and the folder goes away at the
 * end even if a measurement fails.
 */
const folder = mkdtempSync(join(tmpdir(), 'halvoran-bench-'));
try {
  measureStarts();
  measureLongChat();
} finally {
  rmSync(folder, { recursive: true, force: true });
}

function measureStarts(): void {
  // Only initialize is timed. The service is closed again so that the next start opens the file
  // afresh.
  const start = (file: string) => {
    const service = new DatabaseService(join(folder, file));
    const duration = time(() => service.initialize());
    service.close();
    return duration;
  };
  const newFile = median([1, 2, 3, 4, 5].map((run) => start(`new-${run}.db`)));
  // Opens the file that the first run above has created, so the two lines cannot change places.
  const currentFile = median([1, 2, 3, 4, 5].map(() => start('new-1.db')));
  report('start on a current file, against a new one', currentFile, newFile, 0.1);
}

function measureLongChat(): void {
  const service = new DatabaseService(join(folder, 'chats.db'));
  service.initialize();
  const project = service.createProject('Bench', '/bench').id;
  const chat = (id: string, outputs: number) => {
    const names = { name: id, initial_prompt: '', worktree_name: id, worktree_path: `/bench/${id}` };
    service.createSession({ id, project_id: project, ...names });
    service.createPanel({ id: `${id} panel`, sessionId: id, type: 'claude', title: 'Chat' });
    // One transaction for the whole chat saves a commit for each of up to 50,000 outputs.
    service.transaction(() => {
      for (let output = 0; output < outputs; output++)
        service.addPanelOutput(`${id} panel`, 'json', message(output));
    });
  };
  chat('short', 200);
  chat('long', 50_000);
  // Brings the table to 200 + 50,000 + 4 × 49,950 = 250,000 outputs, so the long chat is also read
  // from among many foreign rows.
  for (let other = 0; other < 4; other++) chat(`other ${other}`, 49_950);

  // Both chats have at least 200 outputs, so the reads ask for equally many and differ in how much
  // lies around them.
  const lastOutputs = (id: string) =>
    median(repeat(20, () => time(() => service.getSessionOutputs(id, 200))));
  const lastOfPanel = (id: string) =>
    median(repeat(20, () => time(() => service.getPanelOutputs(`${id} panel`, 200))));
  report('last 200 of 50,000 outputs, against all of 200', lastOutputs('long'), lastOutputs('short'), 5);
  report('the same for a panel', lastOfPanel('long'), lastOfPanel('short'), 5);

  const usage = () => time(() => service.getSessionTokenUsage('long'));
  // Has to be the first request for this total, as the repeated ones are compared with it.
  const first = usage();
  report('token total again, against the first time', median(repeat(20, usage)), first, 0.01);
  service.close();
}

/** Every tenth message ends a turn. */
function message(number: number): string {
  const text = 'Reading the tests before I change anything. '.repeat(10);
  const usage = { input_tokens: 900, output_tokens: 80, cache_read_input_tokens: 12_000 };
  // Numbers 9, 19, 29 and so on become results, and they alone carry usage: 5,000 of the 50,000 in
  // the long chat.
  return JSON.stringify(
    number % 10 === 9 ? { type: 'result', usage, result: text } : { type: 'assistant', text },
  );
}

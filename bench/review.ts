/** How soon a person sees what a session changed, and the next file when they ask for it. */
import { execFileSync } from 'node:child_process';
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join, resolve } from 'node:path';
import type { Page } from 'playwright-core';
import { DatabaseService } from '../main/src/database';
import { runGitAsync } from '../main/src/utils/commandRunner';
import { RunningApp } from '../test/app/runningApp';
import { projectWithSession } from '../test/builders/projectWithSession';
import { median, report, timeAsync } from './tools/measure';

/**
 * This number sizes the project, and openDiff also waits for it in the page's text, so the two
 * must agree.
 */
const CHANGED_FILES = 2_000;
const SESSIONS = 7;
const NEXT_FILES = 60;

/**
 * The folder holds the repository and sessions.db and is also handed to the app as its data
 * directory, so both have to be in place before RunningApp starts.
 */
const folder = mkdtempSync(join(tmpdir(), 'halvoran-bench-'));
const project = join(folder, 'project');
const program = resolve('dist/bench-review'); // where it finds its packages
try {
  execFileSync(process.execPath, ['scripts/build.mjs', '--out', program], {
    env: { ...process.env, NODE_ENV: 'production' },
  });
  makeProject();
  const names = makeSessions();
  const app = await RunningApp.start({ dataDirectory: folder, program });
  try {
    await measure(app.page, names);
  } finally {
    // The app has to be gone before the outer block deletes its program and its data directory.
    await app.quit();
  }
} finally {
  rmSync(program, { recursive: true, force: true });
  rmSync(folder, { recursive: true, force: true, maxRetries: 3 });
}

async function measure(page: Page, names: string[]): Promise<void> {
  const lists: number[] = [];
  const answers: number[] = [];
  for (const name of names) {
    // Playwright sends the source text of openDiff into the page, where nothing of this module
    // exists. The number of files therefore travels as an argument.
    lists.push(await page.evaluate(openDiff, { name, files: CHANGED_FILES }));
    // Git is timed straight after each list, so a slow moment of the machine weighs on both
    // medians.
    answers.push(await timeAsync(() => runGitAsync(project, ['diff', '--numstat', 'HEAD'])));
  }
  const what = `the list of ${CHANGED_FILES} changed files, against git's own answer`;
  report(what, median(lists), median(answers), 2.5);
  // This goes on from the diff that openDiff left open for the last session.
  const steps = await page.evaluate(readOn, NEXT_FILES);
  // With 60 steps the index is floor(60 * 0.95) = 57, the 58th smallest time, so the two slowest
  // steps do not count.
  const late = steps.toSorted((one, other) => one - other)[Math.floor(steps.length * 0.95)] ?? 0;
  report('the next changed file after its key, at the 95th percentile', late, 50, 1);
}

/** Runs in the page. Answers how long after the click on the session its list is painted. */
async function openDiff({ name, files }: { name: string; files: number }): Promise<number> {
  const start = performance.now();
  const shown = async (selector: string, text: string) => {
    // The 30 seconds run from the start of openDiff, so all its waits share them.
    while (performance.now() - start < 30_000) {
      const elements = [...document.querySelectorAll<HTMLElement>(selector)];
      const found = elements.find((one) => one.checkVisibility() && one.textContent?.includes(text));
      if (found) return found;
      // One look per frame keeps the page free to draw, and makes a frame the finest step of the
      // result.
      await new Promise(requestAnimationFrame);
    }
    throw new Error(`The page shows no ${selector} with "${text}".`);
  };
  (await shown('.rail .item', name)).click();
  // The heading must name the new session first, or the click below could hit the Diff tab of the
  // session shown before.
  await shown('h1', name);
  (await shown('[role=tab]', 'Diff')).click();
  await shown('.files p', `of ${files} seen`);
  return performance.now() - start;
}

/** Runs in the page. Goes through the files as fast as a person looks at them. */
async function readOn(count: number): Promise<number[]> {
  const opened = () => [...document.querySelectorAll('.reading')].find((one) => one.checkVisibility());
  const times: number[] = [];
  for (let step = 0; step < count; step++) {
    // The rest comes before the clock starts, so it is not part of the measured time.
    await new Promise((rested) => setTimeout(rested, 200));
    const before = opened()?.getAttribute('aria-label');
    const start = performance.now();
    window.dispatchEvent(new KeyboardEvent('keydown', { key: 'j', code: 'KeyJ', bubbles: true }));
    // A new label alone is not enough: an added line must be there too. While nothing is open, the
    // second condition keeps the loop waiting.
    while (opened()?.getAttribute('aria-label') === before || !opened()?.querySelector('.ln.add')) {
      await new Promise(requestAnimationFrame);
    }
    times.push(performance.now() - start);
  }
  return times;
}

function makeProject(): void {
  mkdirSync(project);
  git('init', '--quiet', '--initial-branch=main');
  writeFiles('old');
  git('add', '.');
  git('-c', 'user.name=Bench', '-c', 'user.email=bench@example.com', 'commit', '--quiet', '-m', 'Start');
  // The second text stays uncommitted, so git diff against HEAD names every file.
  writeFiles('new');
}

/** All of them in the same folder; the page reads it for each of them anew. */
function makeSessions(): string[] {
  const records = new DatabaseService(join(folder, 'sessions.db'));
  records.initialize();
  const names = Array.from({ length: SESSIONS }, (_, number) => `Session ${number}`);
  const { addSession } = projectWithSession(records.getDb(), { path: project });
  for (const name of names) addSession({ name, worktree_path: project });
  // The records are closed before the app starts on the same database file.
  records.close();
  return names;
}

function writeFiles(word: string): void {
  for (let file = 0; file < CHANGED_FILES; file++) {
    const lines = Array.from(
      { length: 40 },
      (_, line) => `${line % 10 ? 'line' : word} ${line} of ${file}\n`,
    );
    writeFileSync(join(project, `${file}.txt`), lines.join(''));
  }
}

function git(...args: string[]): void {
  execFileSync('git', args, { cwd: project });
}

/*
 * Installs workflow bundles into real folders and git projects and then looks at what stands under
 * .claude. Each test that installs gets a freshly migrated database, while one writer and one
 * recording logger serve them all, so log lines pile up from test to test. Tests that depend on
 * the content of a workflow start from sprintRun; the others need just a run and a bare folder,
 * and the last one calls the writer directly.
 */
import { mkdirSync, readdirSync, readFileSync, symlinkSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { expect, test } from 'vitest';
import { WORKFLOW_DEFINITIONS } from '../../../../../shared/workflows/builtInDefinitions';
import {
  gitProject,
  insertRow,
  insertRun,
  migratedDatabase,
  recordingLogger,
  temporaryFolder,
} from '../../../../../test/builders';
import { AgentOverrideRouter } from '../../../orchestrator/agentOverrideRouter';
import { loadBuiltInAgents } from '../../../orchestrator/agents';
import { buildBuiltInWorkflows } from '../../../orchestrator/builtInWorkflows';
import { ModelAvailabilityService } from '../../modelAvailabilityService';
import { installWorkflowBundle } from './workflowBundleInstall';
import { WorkflowBundleWriter } from './workflowBundleWriter';

const logger = recordingLogger();
const writer = new WorkflowBundleWriter(logger);

async function sprintRun() {
  const db = migratedDatabase();
  const project = await gitProject();
  const runId = insertRun(db);
  const path = buildBuiltInWorkflows().find(({ name }) => name === 'sprint')?.path;
  // Without a WHERE each workflow row points at the sprint document, whichever one the run belongs
  // to. The spec '{}' names no phases, and the script test still gets the stages of the built-in
  // sprint.
  db.prepare("UPDATE workflows SET workflow_path = ?, spec_json = '{}'").run(path);
  const folder = (part: string) => join(project.path, '.claude', part);
  return {
    db,
    runId,
    project,
    folder,
    read: (part: string, file: string) => readFileSync(join(folder(part), file), 'utf8'),
  };
}

test('an edited agent reaches the next worktree, and without the edit the shipped document does', async () => {
  const { db, runId, project, folder, read } = await sprintRun();
  const install = () => installWorkflowBundle(db, writer, runId, project.path, logger);
  const overrides = AgentOverrideRouter.initialize(db);
  // Bare YAML would take the colon and space in the description for a nested key, so the front
  // matter below must carry it in quotes.
  const draft = {
    description: 'Looks: twice',
    systemPrompt: 'Mine.',
    tools: ['Read'],
    runtime: 'claude-sdk',
  };
  await overrides.applyChange(1, { op: 'upsert', agentKey: 'implement', ...draft, model: 'opus' });
  await overrides.applyChange(1, { op: 'createCustom', name: 'Own', ...draft, model: 'fable' });
  ModelAvailabilityService.initialize({ logger }).markUnavailable('claude-fable-5-2', 'withdrawn');
  await install();
  expect(read('agents', 'halvoran-implement.md')).toMatch(
    /^---\nname: halvoran-implement\ndescription: "Looks: twice"\ntools: Read\nmodel: claude-opus-5-5\n---\n\nMine\.\n/,
  );
  expect(read('agents', 'halvoran-own.md')).toContain('\nmodel: claude-opus-5-5\n'); // its own was withdrawn
  // One of these is halvoran-own.md; the edited implement agent is written under its usual name
  // and adds no file.
  expect(readdirSync(folder('agents'))).toHaveLength(23);
  expect(await project.git(['status', '--porcelain', '--untracked-files=all'])).toBe('');

  await overrides.applyChange(1, { op: 'reset', agentKey: 'implement' });
  await install();
  expect(read('agents', 'halvoran-implement.md')).toBe(loadBuiltInAgents().get('implement')?.rawContent);
});

test('a link that a repository has in the place of an agent leads nowhere', async () => {
  const db = migratedDatabase();
  const worktree = temporaryFolder();
  const outside = join(temporaryFolder(), 'notes.md');
  writeFileSync(outside, 'Mine.');
  mkdirSync(join(worktree, '.claude/agents'), { recursive: true });
  // When the writer clears old files, rmSync takes away the link itself and not its target, and a
  // real file is written afterwards. Without that step writeFileSync would follow the link and
  // overwrite notes.md.
  symlinkSync(outside, join(worktree, '.claude/agents/halvoran-implement.md'));
  await installWorkflowBundle(db, writer, insertRun(db), worktree, logger);
  expect(readFileSync(outside, 'utf8')).toBe('Mine.');
  expect(readFileSync(join(worktree, '.claude/agents/halvoran-implement.md'), 'utf8')).not.toBe('Mine.');
});

test('a key that names another place gives no agent', async () => {
  const db = migratedDatabase();
  const runId = insertRun(db);
  const worktree = join(temporaryFolder(), 'worktree');
  // Joined to .claude/agents behind the prefix, the first ".." cancels "halvoran-x" and the next
  // three climb past agents, .claude and the worktree, so the file would be mine.md beside the
  // worktree.
  const [id, agent_key] = ['a1', 'x/../../../../mine'];
  const texts = { name: agent_key, description: 'd', system_prompt: 'p', tools_json: '["Read"]' };
  insertRow(db, 'agent_overrides', { id, project_id: 1, agent_key, is_custom: 1, ...texts });
  await installWorkflowBundle(db, writer, runId, worktree, logger);
  // The worktree was not created beforehand, so its presence shows that the install went on with
  // the other files.
  expect(readdirSync(dirname(worktree))).toEqual(['worktree']);
});

test('a link that leads the folder of the agents out of the worktree is not followed', async () => {
  const db = migratedDatabase();
  const worktree = temporaryFolder();
  const outside = temporaryFolder();
  writeFileSync(join(outside, 'halvoran-plan.md'), 'Mine.');
  mkdirSync(join(worktree, '.claude'));
  symlinkSync(outside, join(worktree, '.claude/agents'));
  await installWorkflowBundle(db, writer, insertRun(db), worktree, logger);
  // Installing would write through the link and removing would delete halvoran-plan.md, whose name
  // fits our pattern. bundleFolder throws for such a folder, and ownFiles turns that into an empty
  // list.
  writer.remove(worktree);
  expect(readdirSync(outside)).toEqual(['halvoran-plan.md']);
});

test('a terminal gets a script for the stages before the gate, from the definition of its run', async () => {
  const { db, runId, project, folder, read } = await sprintRun();
  await installWorkflowBundle(db, writer, runId, project.path, logger);
  expect(() => readdirSync(folder('workflows'))).toThrow();
  await installWorkflowBundle(db, writer, runId, project.path, logger, 'workflow');
  const [file = '', ...others] = readdirSync(folder('workflows'));
  expect([file, others]).toEqual(['halvoran-sprint-execute-tasks-implement.js', []]);
  expect(read('workflows', file)).toContain('halvoran-task-verify');
  expect(read('workflows', file)).not.toContain('halvoran-visual-verify');
  expect(await project.git(['status', '--porcelain', '--untracked-files=all'])).toBe('');

  const { phases } = structuredClone(WORKFLOW_DEFINITIONS.sprint);
  // Works on a clone, since the built-in definition is shared. Dropping the first inner step,
  // implement, makes write-tests the first, and the script is named after it; the script with the
  // old name must be gone.
  phases[1]?.steps[0]?.fanOut?.inner.shift();
  db.prepare('UPDATE workflows SET spec_json = ?').run(JSON.stringify({ id: 'sprint', phases }));
  await installWorkflowBundle(db, writer, runId, project.path, logger, 'workflow');
  expect(readdirSync(folder('workflows'))).toEqual(['halvoran-sprint-execute-tasks-write-tests.js']);
});

test('nothing is written for a run that does not exist, and trouble keeps no agent from starting', async () => {
  const { db, runId, project } = await sprintRun();
  await installWorkflowBundle(db, writer, 'nobody', project.path, logger, 'workflow');
  expect(() => readdirSync(join(project.path, '.claude'))).toThrow();
  // No folder can be made below a plain file, so the install fails inside its try and leaves just
  // a warning, the newest line of the shared logger.
  writeFileSync(join(project.path, '.claude'), 'a file, not a folder');
  await installWorkflowBundle(db, writer, runId, project.path, logger);
  expect(logger.lines.at(-1)).toMatch(/^warn: \[WorkflowBundleInstall\] install failed for runId=/);
});

test("our files are replaced and removed together, and the user's own ones stay", () => {
  const worktree = temporaryFolder();
  const files = () =>
    ['commands', 'agents'].flatMap((part) =>
      readdirSync(join(worktree, '.claude', part)).map((file) => `${part}/${file}`),
    );
  // An empty bundle returns before anything is cleared or created, so an earlier bundle would stay
  // as well.
  expect(writer.write(worktree, { commands: [], agents: [], scripts: [] })).toBeNull();
  expect(readdirSync(worktree)).toEqual([]);
  for (const part of ['commands', 'agents']) {
    mkdirSync(join(worktree, '.claude', part), { recursive: true });
    writeFileSync(join(worktree, '.claude', part, 'mine.md'), 'mine');
  }
  const document = (name: string) => ({ name, content: name });
  const agents = [document('researcher')];
  writer.write(worktree, { commands: ['context', 'tasks'].map(document), agents, scripts: [] });
  writer.write(worktree, { commands: [document('context')], agents, scripts: [] });
  const own = ['commands/mine.md', 'agents/mine.md'];
  expect(files().toSorted()).toEqual(
    ['commands/halvoran-context.md', 'agents/halvoran-researcher.md', ...own].toSorted(),
  );
  writer.remove(worktree);
  // The second call finds none of our files, which must not be an error.
  writer.remove(worktree);
  expect(files()).toEqual(own);
});

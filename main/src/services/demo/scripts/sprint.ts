/*
 * Plays a scripted sprint by giving playSteps one play per step id. The step execute-tasks fans
 * out into playLane, once per task, and those lanes run side by side. A lane sets its step and
 * attempt before each turn, and what its agent makes goes through build and write into the one
 * shared worktree. A lane that ends as integrated is passed over when a paused run goes on.
 */
import { SprintLaneStore } from '../../../orchestrator/sprintLaneStore';
import { selectRun } from '../../../orchestrator/workflowStore';
import type { DemoScriptContext } from '../scriptContext';
import { SAMPLE_CHANGES, SEED_FILES } from '../seedFiles';
import { playSteps, type StepPlays } from './steps';

/** Every task in a lane of its own, side by side; the first one is sent back once. */
export async function playSprint(context: DemoScriptContext): Promise<void> {
  const batchId = selectRun(context.db, context.runId)?.batch_id;
  if (!batchId) throw new Error('This run has no tasks.');
  const store = SprintLaneStore.getInstance();
  // Returns a function rather than a promise, so the turn begins only when playSteps reaches its
  // step.
  const say = (stepId: string, ms: number, words: string) => () =>
    context.playTurn(stepId, async (agent) => {
      await agent.sleep(ms);
      return words;
    });

  const plays: StepPlays = {
    'analyze-dependencies': say('analyze-dependencies', 1500, 'No two tasks touch the same file.'),
    'execute-tasks': async () => {
      const taskIds = store.listLaneTaskIds(batchId);
      // The place in this list sets a lane's delay, its fallback change and whether it is sent
      // back. A lane that throws fails the step at once, while the others run on.
      await Promise.all(taskIds.map((taskId, index) => playLane(context, { batchId, taskId, index })));
    },
    'sprint-verify': () =>
      context.playTurn('sprint-verify', async (agent) => {
        await agent.sleep(1500);
        agent.tool('Bash', { command: 'npm test' }, 'ok');
        return 'Everything passes together.\n\nVERDICT: PASS';
      }),
    'sprint-review': say('sprint-review', 2000, 'The change reads well as a whole.'),
    'address-review': say('address-review', 1000, 'Nothing is left to mend.'),
  };
  await playSteps(context, plays, 'Done. Review the change in the **Diff** tab and land it.');
}

interface LaneOfSprint {
  batchId: string;
  taskId: string;
  index: number;
}

async function playLane(context: DemoScriptContext, { batchId, taskId, index }: LaneOfSprint): Promise<void> {
  const store = SprintLaneStore.getInstance();
  const lane = () => store.readLane(batchId, taskId);
  if (lane()?.status === 'integrated') return; // before the run was paused
  // Staggers the starts: the lane at index 2 waits 1600 ms before it looks at its blockers.
  await context.sleep(800 * index);
  while (lane()?.blockedByRefs.length) await context.sleep(500);
  const { ref, title } = lane() ?? {};
  const name = ref ?? taskId;

  const play = async (stepId: string, attempt: number, work: (agent: DemoScriptContext) => string) => {
    context.moveLane({ batchId, taskId, status: 'running', currentStepId: stepId, attempt });
    await context.playTurn(
      stepId,
      async (agent) => {
        await agent.sleep(3000);
        return work(agent);
      },
      taskId,
    );
  };

  await play('implement', 0, (agent) => build(agent, name, { title: title ?? name, index }));
  await play('write-tests', 0, () => 'The tests of the project cover it.');
  // The first lane plays seven turns where the others play four; its second round counts as
  // attempt 1.
  if (index === 0) {
    await play('code-review', 0, () => 'Say in a note why this was done.\n\nREVIEW: BLOCKING');
    await play('implement', 1, (agent) => {
      const file = `docs/${name}.md`;
      // Longer than the bare heading that build may have left in this file, so write finds a
      // difference and commits.
      const text = `# ${title ?? name}\n\nSo that the list tells more at a glance.\n`;
      return write(agent, { file, text, message: `${name}: say why` });
    });
    await play('write-tests', 1, () => 'Nothing new to test.');
  }
  const attempt = index === 0 ? 1 : 0;
  await play('code-review', attempt, () => 'Short and clear.\n\nREVIEW: CLEAN');
  await play('task-verify', attempt, () => 'It does what the task asks for.\n\nVERDICT: PASS');
  context.moveLane({ batchId, taskId, status: 'integrated' });
}

/** One of the prepared changes of the sample project, and a note where it is made already. */
function build(
  agent: DemoScriptContext,
  name: string,
  { title, index }: { title: string; index: number },
): string {
  // A title equal to a commit message wins over the index. An unmatched task at index 2 finds
  // nothing in a list of two and gets a note.
  const change = SAMPLE_CHANGES.find(({ commitMessage }) => commitMessage === title) ?? SAMPLE_CHANGES[index];
  // A file that differs from its seed was changed already, and change.after would replace it
  // whole. Nothing is awaited between this check and the commit, so no other lane can step in.
  return change && agent.readFile(change.file) === SEED_FILES[change.file]
    ? write(agent, { file: change.file, text: change.after, message: `${name}: ${change.commitMessage}` })
    : write(agent, { file: `docs/${name}.md`, text: `# ${title}\n`, message: `${name}: ${title}` });
}

function write(agent: DemoScriptContext, change: { file: string; text: string; message: string }): string {
  const { file, text, message } = change;
  if (agent.readFile(file) === text) return `\`${file}\` is there already.`;
  agent.writeFile(file, text);
  agent.tool('Write', { file_path: file, content: text }, 'File written.');
  agent.commit(message); // at once, since all lanes share one worktree
  return `\`${file}\` is written and committed.`;
}

import type { DemoScriptContext } from '../scriptContext';
import { SAMPLE_CHANGES, SEED_FILES } from '../seedFiles';

const QUESTION = 'Shall I commit the change when it is done?';
const [COMMIT, LEAVE] = ['Commit it', 'Leave that to me'];

/** A question and one small real change, so that there is something to answer, to review and to land. */
export async function playChatTurn(context: DemoScriptContext): Promise<void> {
  await context.sleep(200); // whoever sent the prompt notes it first, and no agent answers sooner
  const change = SAMPLE_CHANGES.find(({ file }) => context.readFile(file) === SEED_FILES[file]);
  context.think(change?.thought ?? 'What is there still to do?');
  await context.sleep(700);
  if (!change) {
    const isAllDone = SAMPLE_CHANGES.every(({ file, after }) => context.readFile(file) === after);
    context.say(
      isAllDone
        ? 'That was all I can play: this project has both of my changes already. What has not landed yet stands in the **Diff** tab.'
        : // A repository of the user's own, or their own edit of the sample.
          'This is a scripted answer. In demo mode I change the untouched sample project only.',
    );
    return;
  }
  const { file, after, intent, result, commitMessage } = change;
  context.say(intent);
  const { answers } = await context.askQuestion([
    {
      question: QUESTION,
      header: 'Commit',
      multiSelect: false,
      options: [
        { label: COMMIT, description: 'On the branch of this session. The main branch stays as it is.' },
        { label: LEAVE, description: 'You look at it first.' },
      ],
    },
  ]);
  context.tool('Read', { file_path: file }, SEED_FILES[file] ?? '');
  await context.sleep(1000);
  context.writeFile(file, after);
  context.tool('Edit', { file_path: file, old_string: SEED_FILES[file], new_string: after }, 'File written.');
  await context.sleep(800);
  if (answers[QUESTION] !== LEAVE) {
    context.commit(commitMessage);
    context.tool('Bash', { command: `git commit -am '${commitMessage}'` }, '1 file changed');
  }
  if (change === SAMPLE_CHANGES[0]) {
    context.tool('Workflow', { name: 'review-changes' }, 'It runs in the background.');
    context.startOwnWorkflow();
  }
  await context.sleep(400);
  context.say(`Done: ${result} Review the change in the **Diff** tab and land it.`);
}

import type { DemoScriptContext } from '../scriptContext';
import { FORMATTER_FILE, SEED_FILES, UPGRADED_FORMATTER } from '../seedFiles';

const COMMIT_MESSAGE = 'Show how often a habit was checked in';

const QUESTION = 'Shall I commit the change when it is done?';
const [COMMIT, LEAVE] = ['Commit it', 'Leave that to me'];

/** A question and one small real change, so that there is something to answer, to review and to land. */
export async function playChatTurn(context: DemoScriptContext): Promise<void> {
  await context.sleep(200); // whoever sent the prompt notes it first, and no agent answers sooner
  context.think('The list shows names only. The check-ins are in the store already.');
  await context.sleep(700);
  const formatter = context.readFile(FORMATTER_FILE);
  if (formatter === UPGRADED_FORMATTER) {
    context.say('The list shows the check-ins already. Review the change in the **Diff** tab and land it.');
    return;
  }
  if (!formatter || formatter !== SEED_FILES[FORMATTER_FILE]) {
    // A repository of the user's own, or their own edit of the sample.
    context.say('This is a scripted answer. In demo mode I change the untouched sample project only.');
    return;
  }
  context.say('I will let the list show how often each habit was checked in.');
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
  context.tool('Read', { file_path: FORMATTER_FILE }, formatter);
  await context.sleep(1000);
  context.writeFile(FORMATTER_FILE, UPGRADED_FORMATTER);
  context.tool('Write', { file_path: FORMATTER_FILE, content: UPGRADED_FORMATTER }, 'File written.');
  await context.sleep(800);
  if (answers[QUESTION] !== LEAVE) {
    context.commit(COMMIT_MESSAGE);
    context.tool('Bash', { command: `git commit -am '${COMMIT_MESSAGE}'` }, '1 file changed');
  }
  await context.sleep(400);
  context.say(
    'Done: a habit with check-ins now reads like `#3 Read (2 check-ins)`. Review the change in the **Diff** tab and land it.',
  );
}

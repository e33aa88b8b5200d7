/*
 * Plays the planner as a row of agent turns, one for each step, which turn an idea into a spec, a
 * design, an epic and tasks. The steps hand their work on through the database: each reads the
 * idea or the epic again when it needs it. A step may be played more than once, so each looks for
 * what is already there before it adds to the backlog.
 */
import {
  extractIdeaSpecSection,
  replaceArchDesignSection,
} from '../../../../../shared/utils/markdownSections';
import { statement } from '../../../database/statement';
import {
  listRunCreatedEpicIds,
  listRunCreatedTaskIds,
  listRunOwnedOrBatchIdeaIds,
} from '../../../orchestrator/runEntityOwnership';
import type { DemoScriptContext } from '../scriptContext';
import { FORMATTER_FILE, REQUEST_HANDLER_FILE, SAMPLE_CHANGES, STORE_FILE } from '../seedFiles';
import { playSteps, type StepPlays } from './steps';

/**
 * Also the key under which the answer is found, so asking and reading must use the same text.
 */
const QUESTION = 'Who reads the list of habits?';

const selectIdea = statement<[id: string], { id: string; title: string; body: string | null }>(
  'SELECT id, title, body FROM ideas WHERE id = ?',
);

/** From an idea to a plan on the board, with every gate of the real flow. */
export async function playPlanner(context: DemoScriptContext): Promise<void> {
  // A run that was started from an idea works on the first one it has. Otherwise it writes an idea
  // of its own, and the steps use that id.
  const [seedId] = listRunOwnedOrBatchIdeaIds(context.db, context.runId);
  const ideaId =
    seedId ??
    (await context.writeBacklog({
      entityType: 'idea',
      title: 'Make the list of habits useful',
    }));
  // Read anew on each call, because the steps change the body in between. It relies on the idea
  // still being there.
  const readIdea = () => selectIdea(context.db).get(ideaId)!;
  const writeBody = (body: string) =>
    context.writeBacklog({ entityType: 'idea', taskId: ideaId, fields: { body } });
  // Undefined until the step `epics` has written one, hence a function and not a value.
  const findEpic = () => listRunCreatedEpicIds(context.db, context.runId)[0];

  // Each key is the same step id that its turn passes to `playTurn`, which marks the events of
  // that turn with it.
  const plays: StepPlays = {
    context: () =>
      context.playTurn('context', async (agent) => {
        agent.tool('Read', { file_path: STORE_FILE }, context.readFile(STORE_FILE) ?? 'No such file.');
        await agent.sleep(1500);
        const { answers } = await agent.askQuestion([
          {
            question: QUESTION,
            header: 'Readers',
            multiSelect: false,
            options: [
              { label: 'One person', description: 'It can be short and personal.' },
              { label: 'A whole team', description: 'It has to be easy to scan.' },
            ],
          },
        ]);
        // An answer alone does not mean that the run goes on. This waits for the status `running`
        // and ends the script if the run has ended, before anything is written.
        await agent.waitUntilRunning();
        const { body } = readIdea();
        const spec = `## Idea spec\n\nReaders: ${answers[QUESTION] ?? 'anybody'}.\n\n- The list shows how often each habit was checked in.\n- It is sorted by name.`;
        // A body of null becomes the spec alone, and "Count" becomes "Count", a blank line and the
        // spec. If there is a spec already, it stays, whatever the answer was this time.
        if (!extractIdeaSpecSection(body)) await writeBody([body, spec].filter(Boolean).join('\n\n'));
        await agent.sleep(1000);
        return 'The idea has a first spec.';
      }),
    'expand-spec': () =>
      context.playTurn('expand-spec', async (agent) => {
        agent.tool(
          'WebSearch',
          { query: 'how habit trackers show progress' },
          'Most show a count beside the name.',
        );
        await agent.sleep(2000);
        return 'The spec holds. A habit without check-ins stays as it is.';
      }),
    architecture: () =>
      context.playTurn('architecture', async (agent) => {
        agent.tool(
          'Read',
          { file_path: FORMATTER_FILE },
          context.readFile(FORMATTER_FILE) ?? 'No such file.',
        );
        await agent.sleep(2000);
        const design = `## Architecture design\n\n- \`${FORMATTER_FILE}\` adds the count to a habit's label.\n- \`${REQUEST_HANDLER_FILE}\` sorts the list before it is shown.\n- The store stays as it is.`;
        // The body is read only now, so that it includes the spec from the step `context`. Null
        // counts as empty text.
        await writeBody(replaceArchDesignSection(readIdea().body ?? '', design));
        return 'Two modules change, and the store stays as it is.';
      }),
    'adversarial-review': () =>
      context.playTurn('adversarial-review', async (agent) => {
        agent.think('What happens to two habits of the same name?');
        await agent.sleep(2000);
        // People get the review as a document of the run, and the same text is returned as the
        // agent's last words.
        await agent.showDocument('adversarial-review', 'Adversarial review', REVIEW);
        return REVIEW;
      }),
    epics: () =>
      context.playTurn('epics', async (agent) => {
        await agent.sleep(1500);
        const epic = { entityType: 'epic', originatingIdeaId: ideaId } as const;
        // When the step is played again, the first epic stays and keeps its title.
        if (!findEpic()) await agent.writeBacklog({ ...epic, title: readIdea().title });
        return 'One epic holds it all.';
      }),
    tasks: () =>
      context.playTurn('tasks', async (agent) => {
        // One task of this run is enough to count as a revision. Then the loop goes over an empty
        // list and no task is written twice.
        const isRevision = listRunCreatedTaskIds(context.db, context.runId).length > 0;
        for (const { commitMessage, file, result } of isRevision ? [] : SAMPLE_CHANGES) {
          await agent.sleep(1000);
          await agent.writeBacklog({
            ...{ entityType: 'task', originatingIdeaId: ideaId, parentEpicId: findEpic() },
            title: commitMessage,
            body: `## Acceptance criteria\n\n- ${result}`,
            files: [{ path: file, ownership: 'owned' }],
          });
        }
        return `${SAMPLE_CHANGES.length} tasks, each for one agent. No two of them touch the same file.`;
      }),
  };
  await playSteps(
    context,
    plays,
    'The plan is on the board. Start a sprint with its tasks to see them built.',
  );
}

const REVIEW = `## Blocking

None.

## Findings

### AR-1 — Two habits may have the same name

**Severity:** minor   **Area:** spec
**What:** Sorted by name, nothing tells such habits apart.
**Why:** Somebody may check in to the wrong one.
**Fix:** Keep the number in front of each name.

## Prior entries

None.

REVIEW: CLEAN`;

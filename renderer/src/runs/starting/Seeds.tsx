/*
 * Lets the user choose what a run begins with: rows from the backlog, words of their own, or
 * either. `Seeds` keeps no state; it works out the full new selection and hands it to `pick`, and
 * words go to `setWords`. Rows with an obstacle are drawn by `HeldUp`, which cannot be picked but
 * may offer a way out, either opening the session that holds the item or moving its card to the
 * ready stage.
 */
import { STAGE_POSITIONS } from '../../../../shared/types/backlog';
import { useStages } from '../../backlog/boardData';
import { moveCard } from '../../backlog/deeds';
import { Button } from '../../components/basics/Button';
import { Choice } from '../../components/basics/Choice';
import { TextArea } from '../../components/basics/Field';
import { Mark } from '../../components/basics/Mark';
import { VisibleRows } from '../../components/lists/VisibleRows';
import { goTo } from '../../frame/journey';
import { requestedRun } from './runRequest';
import { type SeedGroup, type SeedRow, suggestedTasks } from './seedRows';
import type { RunChoices } from './useRunChoices';

const NAMES: Record<SeedGroup, string> = { ideas: 'Ideas', tasks: 'Tasks', findings: 'Findings' };
const ROW_PX = 26;

/** What the run begins with. */
export function Seeds({ choices }: { choices: RunChoices }) {
  const { group, seedKind, rows, seeds, takesWords, isOwn, words, setWords, pick, start } = choices;
  // What can be picked, and the second number in the legend. With 10 tasks, 4 of them held up and
  // 2 picked, it reads "2 of 6 ready".
  const free = rows.filter(({ obstacle }) => !obstacle);
  const ids = seeds.map(({ id }) => id);
  const isSingle = seedKind === 'idea';
  // `pick` takes the whole selection, not a change to it. An idea replaces the one before, so
  // `[a]` and then b gives `[b]`; tasks and findings are added at the end, so `[a]` and then b
  // gives `[a, b]`. Unpicking keeps the order of the others.
  const toggle = (id: string, isPicked: boolean) => {
    pick(isPicked ? (isSingle ? [id] : [...ids, id]) : ids.filter((other) => other !== id));
  };
  return (
    <>
      {group && (
        <fieldset>
          <legend className="h4">
            {isSingle ? 'Idea' : NAMES[group]}{' '}
            {!isSingle && rows.length > 0 && (
              <span className="grow">
                {seeds.length} of {free.length}
                {group === 'tasks' && ' ready'}
              </span>
            )}
            {group === 'tasks' && free.length > 0 && (
              <Button look="bare" isSmall onClick={() => pick(suggestedTasks(rows))}>
                Choose for me
              </Button>
            )}
          </legend>
          {rows.length === 0 && <p className="dim">{NOTHING_THERE[group]}</p>}
          <VisibleRows rows={rows} keyOf={keyOf} estimatePx={ROW_PX} className="seeds">
            {(row) =>
              row.obstacle ? (
                <HeldUp row={row} />
              ) : (
                <Choice
                  kind={isSingle ? 'radio' : 'box'}
                  name="seed"
                  isPicked={ids.includes(row.id)}
                  onChange={(isPicked) => toggle(row.id, isPicked)}
                >
                  {row.reference && <span className="dim">{row.reference}</span>}
                  <span className="cut grow">{row.title}</span>
                  <span className="meta">{row.note}</span>
                </Choice>
              )
            }
          </VisibleRows>
        </fieldset>
      )}
      {takesWords && (
        <TextArea
          label={group ? 'A new idea' : 'What it is about'}
          placeholder={
            group
              ? `${rows.length > 0 ? 'Or a' : 'A'} new idea, in your own words`
              : isOwn
                ? 'What should it do this time?'
                : 'What should it be about? It asks you for the rest.'
          }
          className={start.words ? undefined : 'dim'} // the idea that was picked comes first
          rows={1}
          value={words}
          onChange={({ currentTarget }) => setWords(currentTarget.value)}
        />
      )}
    </>
  );
}

/**
 * Shown only when there are no rows at all. If every row is held up, the rows themselves say why.
 */
const NOTHING_THERE: Record<SeedGroup, string> = {
  ideas: 'The backlog has no ideas yet.',
  tasks: 'No task is ready for development.',
  findings: 'Nothing was found that has to be fixed.',
};

/**
 * Kept outside the component, so that `VisibleRows` gets the same function at each render.
 */
const keyOf = ({ id }: SeedRow) => id;

/** A run cannot begin with it now. */
function HeldUp({ row: { reference, title, obstacle, item } }: { row: SeedRow }) {
  // A hook has to run at each render, even for a row without an item; project 0 stands in then.
  const stages = useStages(item?.project_id ?? 0);
  // Found by its position, so the name of the stage does not matter. Without such a stage, the
  // button that moves the card is left out.
  const ready = stages.find(({ position }) => position === STAGE_POSITIONS.readyForDevelopment);
  // The first run in the item's flow that has a session; runs without one are passed over.
  const sessionId = item?.inFlow.find((run) => run.sessionId)?.sessionId;
  // The request to start a run is withdrawn first, as the user leaves it for the other session.
  // Where no session is found, that is all that happens.
  const openSession = () => {
    requestedRun.set(undefined);
    if (sessionId) goTo({ view: 'session', item: sessionId });
  };
  return (
    <div className="row-x choice held-up">
      <Mark kind="block" label="Cannot be taken" />
      <span>
        {reference} {title} <span className="dim">{obstacle?.reason}</span>
      </span>
      <span className="grow" />
      {obstacle?.wayOut === 'openSession' && (
        <Button look="bare" isSmall onClick={openSession}>
          Open it
        </Button>
      )}
      {obstacle?.wayOut === 'makeReady' && item && ready && (
        <Button look="bare" isSmall onClick={() => moveCard(item, ready, stages)}>
          It is ready
        </Button>
      )}
    </div>
  );
}

/*
 * Lists the tasks that block this one and lets the person add or remove such blockers. `words`
 * decides between the button and the search field; what is typed narrows `others`, and a click on
 * a finding sends the new dependency. The list itself comes from `task.blockedBy`, so a change
 * shows only when an updated task is passed in.
 */
import { X } from 'lucide-react';
import { useState } from 'react';
import type { BacklogTaskItem } from '../../../../shared/types/backlog';
import { Button } from '../../components/basics/Button';
import { Field } from '../../components/basics/Field';
import { Mark } from '../../components/basics/Mark';
import { mainProcess } from '../../data/mainProcess';
import { goTo } from '../../frame/journey';
import { matching } from '../../overlays/palette/findings';
import { attempt } from '../../overlays/toastMessages';
import { textOf } from '../board';
import { placeOfEntity } from '../place';

/**
 * The most findings shown at once; typing more words is the way to reach the rest.
 */
const SHOWN = 6;

/** The tasks that have to be done before this one. */
export function WaitsFor({ task, items }: { task: BacklogTaskItem; items: readonly BacklogTaskItem[] }) {
  // Undefined means that the search field is closed, while a string, even an empty one, means that
  // it is open.
  const [words, setWords] = useState<string>();
  const { id: taskId, project_id: projectId, blockedBy = [] } = task;
  // Holds the task itself and everything it already waits for, so neither can be offered: a task
  // cannot be made to wait for itself or for the same one twice.
  const known = new Set([taskId, ...blockedBy.map((one) => one.taskId)]);
  const others = items.filter(
    ({ id, type, archived_at }) => type === 'task' && !archived_at && !known.has(id),
  );
  // Adding and removing take the same input, so `how` just names the procedure to call. The field
  // closes only after the call has succeeded; if it throws, the words stay for another try.
  const change = (how: 'addDependency' | 'removeDependency', dependsOnTaskId: string) =>
    void attempt(async () => {
      await mainProcess.tasks[how].mutate({ projectId, taskId, dependsOnTaskId });
      setWords(undefined);
    });
  // Whether a blocker is done is looked up in `items` by its id. One that is not found there shows
  // as not done yet.
  return (
    <section>
      <h3 className="h4">Waits for</h3>
      {blockedBy.map(({ taskId: otherId, ref, title }) => (
        <div key={otherId} className="row-x">
          <button type="button" className="child grow" onClick={() => goTo(placeOfEntity(otherId))}>
            <Mark
              kind={items.find(({ id }) => id === otherId)?.isDone ? 'done' : 'wait'}
              label={items.find(({ id }) => id === otherId)?.isDone ? 'Done' : 'Not done yet'}
            />
            <span className="grow">{title}</span>
            <span className="meta dim">{ref}</span>
          </button>
          <Button
            look="bare"
            isSmall
            icon={X}
            aria-label={`No longer wait for ${ref}`}
            onClick={() => change('removeDependency', otherId)}
          />
        </div>
      ))}
      {words === undefined ? (
        <Button look="bare" isSmall onClick={() => setWords('')}>
          + Another task
        </Button>
      ) : (
        <>
          <Field
            autoFocus
            label="Which task"
            placeholder="Which task"
            value={words}
            data-keeps-escape
            onKeyDown={({ key }) => key === 'Escape' && setWords(undefined)}
            onChange={({ currentTarget }) => setWords(currentTarget.value)}
          />
          {matching(others, words, textOf)
            .slice(0, SHOWN)
            .map((other) => (
              <button
                key={other.id}
                type="button"
                className="child"
                onClick={() => change('addDependency', other.id)}
              >
                <span className="grow">{other.title}</span>
                <span className="meta dim">{other.ref}</span>
              </button>
            ))}
        </>
      )}
    </section>
  );
}

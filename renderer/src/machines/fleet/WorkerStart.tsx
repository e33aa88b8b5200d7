/*
 * A form that takes a task and a model and starts an OMP worker in one of two ways: submitting
 * spawns one that works alone, the second button starts a session and goes there. Both run through
 * `start`, which keeps the busy state, clears the task after a success and shows the reason after
 * a failure.
 */
import { type FormEvent, useState } from 'react';
import { DEFAULT_OMP_MODEL } from '../../../../shared/types/omp';
import { Button } from '../../components/basics/Button';
import { EntryError } from '../../components/basics/EntryError';
import { Field } from '../../components/basics/Field';
import { reasonOf, refusalOf } from '../../data/answers';
import { mainProcess } from '../../data/mainProcess';
import { useDraft } from '../../data/useDraft';
import { goTo } from '../../frame/journey';
import { showToast } from '../../overlays/toastMessages';
import { AUTO } from '../../sessions/agentChoices';
import { startSession } from '../../starting/startSession';

/** Gives the fleet one more worker, by itself or to talk with. */
export function WorkerStart({ projectId }: { projectId: number }) {
  // The key names no project, so the same draft shows whichever project is open.
  const [task, setTask] = useDraft('fleet:task');
  const [model, setModel] = useState(DEFAULT_OMP_MODEL);
  const [refusal, setRefusal] = useState<string>();
  const [isStarting, setStarting] = useState(false);
  // Doubles as the reason on both buttons. A task of nothing but spaces counts as empty.
  const obstacle = isStarting ? 'It starts.' : task.trim() ? undefined : 'Say what it is to do.';

  const start = async (work: () => Promise<unknown>) => {
    setStarting(true);
    setRefusal(undefined);
    try {
      await work();
      // Reached only once `work` has resolved, so a refused start keeps the text for another try.
      setTask('');
    } catch (error) {
      // The detail of a structured refusal comes first; `||` passes over an empty one as well as a
      // missing one.
      setRefusal(refusalOf<{ ok: false; detail: string }>(error)?.detail || reasonOf(error));
    }
    setStarting(false);
  };
  const startAlone = (event: FormEvent) => {
    event.preventDefault();
    // Enter in a field can submit a form too, so the obstacle is checked here and not left to the
    // button.
    if (obstacle) return;
    void start(async () => {
      await mainProcess.ompCommand.spawn.mutate({ model, task });
      showToast({ text: 'The fleet has a new worker.' });
    });
  };
  const startInSession = () =>
    start(async () => {
      const place = 'worktree';
      const agent = {
        runtime: 'omp-fleet',
        model,
        effort: AUTO,
        permissionMode: 'default',
      } as const;
      // The session has to exist before the view changes; if starting it fails, the person stays
      // here and sees why.
      goTo({ view: 'session', item: await startSession({ projectId, place, ...agent }, task) });
    });
  return (
    <form className="row-x worker-start" onSubmit={startAlone}>
      <Field
        label="Its task"
        placeholder="What a new worker is to do"
        className="grow"
        value={task}
        onChange={({ currentTarget }) => setTask(currentTarget.value)}
      />
      <Field
        label="Its model"
        value={model}
        onChange={({ currentTarget }) => setModel(currentTarget.value)}
      />
      <Button type="submit" disabledBecause={obstacle}>
        Start a worker
      </Button>
      <Button disabledBecause={obstacle} onClick={() => startInSession()}>
        Start and talk with it
      </Button>
      {refusal && <EntryError>{refusal}</EntryError>}
    </form>
  );
}

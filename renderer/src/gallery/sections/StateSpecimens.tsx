/*
 * Shows what a view looks like when it is empty, loading, failed, offline or in need of somebody.
 * All of it is fixed: the buttons have no handlers and no request is made.
 */
import { Button } from '../../components/basics/Button';
import { Bones } from '../../components/states/Bones';
import { Placeholder } from '../../components/states/Placeholder';
import { Quiet } from '../../components/states/Quiet';
import { Strip } from '../../components/states/Strip';
import { Specimen } from '../Specimen';

/**
 * The failure is staged with a hand-made query that has just an error and an empty refetch, so
 * Placeholder can be shown without a real query. The 200 ms stand only in the label; no timer runs
 * here, and the bones are drawn at once.
 */
export function StateSpecimens() {
  return (
    <>
      <Specimen label="Empty">
        <Quiet
          title="What should Claude do?"
          about="It works in a copy of tidewater. Your own files stay as they are."
        >
          <Button>Fix a failing test</Button>
          <Button>Take TASK-667</Button>
        </Quiet>
      </Specimen>
      <Specimen label="Loading a conversation, after 200 ms">
        <Bones of="chat" />
      </Specimen>
      <Specimen label="Loading a list">
        <Bones />
      </Specimen>
      <Specimen label="Failed">
        <Placeholder
          what="The backlog"
          query={{ error: new Error('database is locked'), refetch: () => {} }}
        />
      </Specimen>
      <Specimen label="Offline" isWide>
        <Strip mark="pause" action={<Button isSmall>Try now</Button>}>
          <b>No network.</b> 3 agents wait; git, terminals and your notes work.
        </Strip>
      </Specimen>
      <Specimen label="Somebody has to act" isWide>
        <Strip mark="fail" isUrgent>
          <b>“Write tests” failed three times.</b> The build needs Node 22.
        </Strip>
      </Specimen>
    </>
  );
}

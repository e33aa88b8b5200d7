/*
 * Lays out the basic controls in their various states, from marks and buttons to fields, choices
 * and tabs. The parts that should react keep their value in local state and hand it back as props,
 * so a click or a keystroke makes a full round through React. The others get a fixed value and
 * show one state for good. No state is shared between the groups, so each can be changed by
 * itself.
 */
import { GitBranch, Pause, Plus, Search } from 'lucide-react';
import { useState } from 'react';
import { Button } from '../../components/basics/Button';
import { Chip } from '../../components/basics/Chip';
import { Choice } from '../../components/basics/Choice';
import { CopyLine } from '../../components/basics/CopyLine';
import { Counts } from '../../components/basics/Counts';
import { Field, TextArea } from '../../components/basics/Field';
import { Line } from '../../components/basics/Line';
import { MARK_KINDS, Mark } from '../../components/basics/Mark';
import { Segments } from '../../components/basics/Segments';
import { Stepper } from '../../components/basics/Stepper';
import { Switch } from '../../components/basics/Switch';
import { Tabs } from '../../components/basics/Tabs';
import { ActionMenu } from '../../overlays/ActionMenu';
import { Specimen } from '../Specimen';
import { minutesAgo } from '../samples';

/**
 * The marks are drawn from MARK_KINDS itself, so a kind added there appears here without a change,
 * with its own name as key and text. The mark in the second specimen gets a last output two
 * minutes back, well beyond the 30 seconds in the label, to show the silent form.
 */
export function BasicSpecimens() {
  return (
    <>
      <Specimen label="Marks">
        {MARK_KINDS.map((kind) => (
          <Line key={kind} mark={kind}>
            {kind}
          </Line>
        ))}
      </Specimen>
      <Specimen label="Marks: already handled, silent for 30 s">
        <Line mark="fail" isCalm>
          1 of 22 tests fails
        </Line>
        <p className="line">
          <Mark kind="run" lastOutputAt={minutesAgo(2)} /> No output for 2 minutes
        </p>
      </Specimen>
      <Buttons />
      <Fields />
      <Choices />
      <Specimen label="Chips, counts, a line to copy">
        <div className="row-x">
          <Chip icon={GitBranch} isCode>
            sign-webhook-retries
          </Chip>
          <Chip ink="green">landed</Chip>
          <Chip ink="ochre">waits</Chip>
          <Chip ink="blue">yours</Chip>
          <span>
            <Counts added={155} removed={27} />
          </span>
        </div>
        <CopyLine text="claude setup-token" />
      </Specimen>
      <TabStrip />
      <ManyTabs />
    </>
  );
}

/**
 * The small button with the plus has no text, so its aria-label is what gives it a name for a
 * screen reader. The last one passes the reason itself as `disabledBecause`, so there is no
 * separate flag that could be set without an explanation.
 */
function Buttons() {
  return (
    <Specimen label="Buttons: rest, main, bare, disabled with a reason">
      <div className="row-x">
        <Button keys="mod+shift+l">Review and land</Button>
        <Button look="main" keys="enter">
          Start
        </Button>
        <Button look="bare">Discard</Button>
      </div>
      <br />
      <div className="row-x">
        <Button isSmall icon={Pause}>
          Pause
        </Button>
        <Button isSmall icon={Plus} aria-label="Add" />
        <Button isSmall keys="mod+s" disabledBecause="“Implement” belongs to another phase.">
          Fix 1 step to save
        </Button>
      </div>
    </Specimen>
  );
}

function Fields() {
  // Only the name is kept here: its field shows this value, and each keystroke comes back through
  // setName, without which the value passed in would stay the same. The address starts from a
  // default and has a constant error, so typing a complete address does not lift the refusal.
  const [name, setName] = useState('Mara Lindqvist');
  return (
    <>
      <Specimen label="Fields: empty, typed, refused">
        <Field label="Filter files" placeholder="Filter files" icon={Search} keys="f" />
        <br />
        <Field label="Name" value={name} onChange={({ currentTarget }) => setName(currentTarget.value)} />
        <br />
        <Field label="Address" defaultValue="mara@" error="An address has a name after the @." />
      </Specimen>
      <Specimen label="Text area">
        <TextArea label="Commit message" rows={4} defaultValue="Sign every webhook attempt when it is sent" />
      </Specimen>
    </>
  );
}

/**
 * Each control that can be changed has a state of its own. The switch for OMP and the box “Edit
 * files” get a constant false and an empty handler, so they stay off by their values as well as by
 * being disabled.
 */
function Choices() {
  const [isOn, setOn] = useState(true);
  const [picked, setPicked] = useState(true);
  // One string stands behind both radio buttons. Picking 'codex' makes the comparison true for
  // that button and false for 'claude', so two can never be picked at once. The shared name
  // 'runtime' ties them together as a group.
  const [runtime, setRuntime] = useState('claude');
  // Has to be the id of one of the options below, since the segments find the chosen one through
  // this value.
  const [care, setCare] = useState('standard');
  // Starts inside the range from 0 to 3 that the stepper is given. With 2 the function for the
  // words returns “2 times”.
  const [count, setCount] = useState(2);
  return (
    <Specimen label="Switches, boxes, one of several">
      <div className="lp">
        <span>Somebody needs me</span>
        <Switch label="Somebody needs me" isOn={isOn} onChange={setOn} />
      </div>
      <div className="lp">
        <span>Use OMP</span>
        <Switch
          label="Use OMP"
          isOn={false}
          onChange={() => {}}
          disabledBecause="It was not found on this computer."
        />
      </div>
      <div className="row-x">
        <Choice isPicked={picked} onChange={setPicked}>
          Read files
        </Choice>
        <Choice isPicked={false} isDisabled onChange={() => {}}>
          Edit files
        </Choice>
      </div>
      <div className="row-x">
        {['claude', 'codex'].map((id) => (
          <Choice
            key={id}
            kind="radio"
            name="runtime"
            isPicked={runtime === id}
            onChange={() => setRuntime(id)}
          >
            {id}
          </Choice>
        ))}
      </div>
      <Segments
        label="Care"
        options={[
          { id: 'efficient', label: 'Efficient' },
          { id: 'standard', label: 'Standard' },
          { id: 'thorough', label: 'Thorough' },
        ]}
        value={care}
        onChange={setCare}
      />
      <Stepper
        label="Try again"
        value={count}
        least={0}
        most={3}
        inWords={(times) => `${times} times`}
        onChange={setCount}
      />
    </Specimen>
  );
}

/** As in a session whose run has written much. */
const MANY_TABS = [
  'Run',
  'Chat',
  'Summary',
  'Plan of the offline tickets',
  'Critique of the plan',
  'What the reviewers found',
  'Design spec',
  'Diff',
  'Files',
].map((name) => ({ id: name, name }));

/**
 * The names in MANY_TABS double as ids, so two tabs of the same name would collide.
 */
function ManyTabs() {
  // This must repeat a name from the list letter for letter. The fourth of nine tabs is open at
  // first, so there are tabs on both sides of it when the strip runs out of room.
  const [openId, setOpenId] = useState('Plan of the offline tickets');
  return (
    <Specimen label="More tabs than there is room for">
      <Tabs
        label="Documents"
        openId={openId}
        onOpen={setOpenId}
        adder={<ActionMenu label="Add a tab" icon={Plus} actions={[]} />}
        tabs={MANY_TABS}
      />
    </Specimen>
  );
}

/**
 * Gives each tab a different condition and opens the first. The flags are constants, so opening
 * 'terminal' moves the selection but does not clear its unseen mark, and 'docs' goes on loading.
 * The last two separate an agent that may only watch from one that may act, through 'watch' and
 * 'drive'.
 */
function TabStrip() {
  // Holds an id and not a name: 'page' and 'shop' are both shown as a localhost address, and their
  // ids tell them apart in code.
  const [openId, setOpenId] = useState('chat');
  return (
    <Specimen label="Tabs: open, beside, unseen output, loading, an agent may watch, an agent may act" isWide>
      <Tabs
        label="Session"
        openId={openId}
        onOpen={setOpenId}
        adder={<ActionMenu label="Add a tab" icon={Plus} actions={[]} />}
        tabs={[
          { id: 'chat', name: 'Chat' },
          { id: 'diff', name: 'Diff', note: <Counts added={155} removed={27} /> },
          { id: 'logs', name: 'Logs', isBeside: true },
          { id: 'terminal', name: 'Terminal', isUnseen: true },
          { id: 'docs', name: 'docs.example', isLoading: true },
          { id: 'page', name: 'localhost:5173', agentMay: 'watch', note: 'Claude watches' },
          { id: 'shop', name: 'localhost:3000', agentMay: 'drive', note: 'Claude acts' },
        ]}
      />
    </Specimen>
  );
}

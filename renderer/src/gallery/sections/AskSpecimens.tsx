/*
 * Shows the ways in which the application asks a person something: questions from the shared
 * samples as cards, foot and single line, then proposals, conflicts and confirmations built from
 * literals here. The handlers are mostly empty, so the specimens keep their state however often
 * they are pressed. The conflicts are the exception and remember an answer.
 */
import { useState } from 'react';
import { AskCall } from '../../asks/AskCall';
import { AskCard } from '../../asks/AskCard';
import { AskFoot } from '../../asks/AskFoot';
import { Answers } from '../../components/asks/Answers';
import { Confirmation } from '../../components/asks/Confirmation';
import { Conflict } from '../../components/asks/Conflict';
import { Proposal } from '../../components/asks/Proposal';
import { SampleDesk } from '../SampleDesk';
import { Specimen } from '../Specimen';
import { asks, oddAsks } from '../samples';

/**
 * The order of `asks` decides where each one appears: the first three become cards, followed by
 * the odd ones, and everything from the fourth on goes to the foot. An ask put in at the front
 * would push the third card down to the foot. The ids serve as keys, so they must differ across
 * `asks` and `oddAsks`.
 */
export function AskSpecimens() {
  return (
    <>
      <Specimen
        label="In a conversation: approval, question, several answers, a secret, with explanations, long"
        isWide
      >
        <div className="chat">
          {[...asks.slice(0, 3), ...oddAsks].map((ask) => (
            <AskCard key={ask.id} ask={ask} />
          ))}
        </div>
      </Specimen>
      <Specimen label="The screen's own question" isWide>
        {asks.slice(3).map((ask) => (
          <AskFoot key={ask.id} ask={ask} />
        ))}
      </Specimen>
      <Specimen label="In one line, while the rail is hidden" isWide>
        <SampleDesk>
          <AskCall />
        </SampleDesk>
      </Specimen>
      <Proposals />
      <Conflicts />
      <Confirmations />
    </>
  );
}

/**
 * Holds what the four proposals have in common. The state is left out, so that each proposal adds
 * its own after the spread and differs in that alone.
 */
const SPRINT = {
  question: 'Start a sprint with 3 tasks?',
  about: 'TASK-667, 668 and 642, on Claude. $6 to $9.',
  answers: [{ label: 'Start' }, { label: 'Change' }, { label: 'No' }],
  // Pressing an answer changes nothing, because the states are fixed where the proposals are
  // drawn.
  onAnswer: () => {},
};

function Proposals() {
  return (
    <Specimen label="Proposals: open, working, done, out of date">
      <Proposal {...SPRINT} state={{ kind: 'open' }} />
      <Proposal {...SPRINT} state={{ kind: 'working' }} />
      <Proposal
        {...SPRINT}
        state={{ kind: 'done', what: 'Moved 2 findings to TASK-650', onUndo: () => {} }}
      />
      <Proposal {...SPRINT} state={{ kind: 'outdated', because: 'TASK-667 has been landed since.' }} />
    </Specimen>
  );
}

function Conflicts() {
  // Undefined means not answered yet. Only the second conflict reads it, replacing its answers
  // with the sentence; the front one keeps its buttons. Both pass their answer to `keep`, so
  // pressing either settles the second.
  const [given, setGiven] = useState<string>();
  // The number is compared with 1 for “ours”, and anything else counts as the other side. The
  // order of `answers` below has to match: 'Keep ours' first, then 'Take Linear’s'.
  const keep = (number: number) => setGiven(number === 1 ? 'Kept ours' : 'Took Linear’s');
  // `as const` keeps `part` as the literal 'title' where it would otherwise widen to string, and
  // makes the texts readonly.
  const conflict = {
    reference: 'TASK-667',
    title: 'Undo a refund within an hour',
    part: 'title',
    texts: [
      {
        from: 'Here, 11:02',
        text: (
          <>
            Undo a refund within <mark>an hour</mark>
          </>
        ),
      },
      {
        from: 'Linear, Jonas, 11:04',
        text: (
          <>
            Undo a refund <mark>until the ship leaves</mark>
          </>
        ),
      },
    ],
  } as const;
  // Both conflicts share this list, while `isFront` is passed on to the conflict and its answers
  // separately.
  const answers = [{ label: 'Keep ours' }, { label: 'Take Linear’s' }];
  return (
    <Specimen label="Conflicts: front, queued and then answered">
      <Conflict {...conflict} isFront>
        <Answers answers={answers} isFront onAnswer={keep} />
      </Conflict>
      <Conflict {...conflict}>
        {given ? <p className="given">{given}</p> : <Answers answers={answers} onAnswer={keep} />}
      </Conflict>
    </Specimen>
  );
}

function Confirmations() {
  // Everything but the body is shared. The first confirmation says what will be lost; the outdated
  // one passes undefined as its body and gives a reason instead, along with a handler for looking
  // again.
  const sure = {
    question: 'End 11 processes, delete 2 copies?',
    confirm: 'End and delete',
    keep: 'Keep that copy',
    onConfirm: () => {},
    onKeep: () => {},
  };
  return (
    <Specimen label="Confirmations: what will be gone, out of date">
      <Confirmation {...sure}>
        3 files in “old-refund-page” were never committed. They will be gone.
      </Confirmation>
      <br />
      <Confirmation {...sure} outdated={{ because: 'Two of them have ended since.', onLookAgain: () => {} }}>
        {undefined}
      </Confirmation>
    </Specimen>
  );
}

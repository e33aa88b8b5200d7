/*
 * Shows the answers of one ask on the sheet or on a smaller surface, and follows the ask through
 * to its outcome. What is picked, being worded or already sent is shared state from useAsks, so
 * several surfaces can show the same ask; choices go back through the desk. An ask that was
 * answered shows only its outcome, while a refused one keeps its answers and adds the reason.
 */
import { Answers } from '../components/asks/Answers';
import { WordsField } from '../components/asks/WordsField';
import { Button } from '../components/basics/Button';
import { EntryError } from '../components/basics/EntryError';
import { Mark } from '../components/basics/Mark';
import { draftOf } from '../data/useDraft';
import type { Ask } from './ask';
import { fitsIn, type NumberedAnswer, numbered, type SmallSurface, shortAnswers } from './frontAsk';
import { useAskDesk, useAsks, useVisibleAnswers } from './useAsks';

interface AskAnswersProps {
  ask: Ask;
  surface: 'sheet' | SmallSurface;
}

/** The answers of an ask, with what becomes of them: sent at once, back with a reason, or still to be worded. */
export function AskAnswers({ ask, surface }: AskAnswersProps) {
  const desk = useAskDesk();
  const answersRef = useVisibleAnswers(ask.id, surface);
  const { front, outcomes, picked, writing, onSheet } = useAsks();
  const outcome = outcomes.get(ask.id);
  if (outcome?.kind === 'given') {
    return (
      <p className="given">
        <Mark kind="done" /> {outcome.text}
      </p>
    );
  }

  // One answer at most is being worded, and it belongs to one ask and either to the sheet or to
  // the small surfaces. Without the second test the field would open in both.
  const isWorded = writing?.askId === ask.id && writing.isOnSheet === (surface === 'sheet');
  // A small surface holds back consent when the subject does not fit on it, unless the ask is on
  // the sheet as well, where it can be read.
  const mustBeRead = surface !== 'sheet' && !onSheet.has(ask.id) && !fitsIn(surface, ask.subject);
  // Small surfaces get the short answers, with what each is about moved into the title.
  const answers = surface === 'sheet' ? numbered(ask.answers) : shortAnswers(ask.answers).map(withoutAbout);
  // Answers are counted from 1, so the matching entry in `ask.answers` is one place lower.
  const numbers = picked.get(ask.id) ?? [];
  // Asks that share a wordsKey share the words begun for them; otherwise the words belong to this
  // ask alone.
  const draftKey = `answer:${ask.wordsKey ?? ask.id}`;
  return (
    <>
      <Answers
        ref={answersRef}
        answers={mustBeRead ? readFirst(answers) : answers}
        isFront={front?.id === ask.id}
        isStacked={surface === 'sheet' && ask.answers.filter(({ about }) => about).length > 1}
        picked={ask.isMultiple ? numbers : undefined}
        onAnswer={(number) => desk.choose(ask, number)}
      />
      {isWorded && (
        <WordsField
          label={ask.answers[writing.number - 1]?.label ?? ask.question}
          isSecret={ask.answers[writing.number - 1]?.words === 'secret'}
          draftKey={draftKey}
          onSend={async (words) => {
            // The worded answer goes along with those already picked: with 1 and 2 picked and 3
            // being worded, the numbers are 1, 2, 3.
            const hasArrived = await desk.send(ask, { numbers: [...numbers, writing.number], words });
            // The words are cleared only after they have arrived, so a failed attempt does not
            // cost the person their text.
            if (hasArrived) draftOf(draftKey).set('');
          }}
          onCancel={() => desk.stopWriting()}
        />
      )}
      {/* It stands there from the beginning, or the first choice would move the others. */}
      {ask.isMultiple && !isWorded && (
        <Button
          isSmall
          keys="enter"
          className="send-answers"
          disabledBecause={numbers.length > 0 ? undefined : 'Choose something first.'}
          onClick={() => void desk.send(ask, { numbers })}
        >
          {numbers.length > 1 ? `Send ${numbers.length} answers` : 'Send the answer'}
        </Button>
      )}
      {outcome?.kind === 'refused' && <EntryError>{outcome.reason}</EntryError>}
    </>
  );
}

const withoutAbout = ({ about: title, ...answer }: NumberedAnswer) => ({ ...answer, title });

/** Nobody allows what they could not read. One way there is enough. */
const readFirst = (answers: NumberedAnswer[]) => {
  // With consents 1 and 2 and a refusal 3, what remains is "Read it" as number 1 and the refusal
  // as 3. The numbers are kept, since they are how the desk knows the answers. Without a consent
  // all answers stay as they are.
  const first = answers.find(({ isConsent }) => isConsent);
  return answers
    .filter((answer) => answer === first || !answer.isConsent)
    .map((answer) => (answer === first ? { label: 'Read it', number: answer.number } : answer));
};

import type { ReactNode } from 'react';
import { Button } from '../components/basics/Button';
import { EntryError } from '../components/basics/EntryError';
import { Dialog } from './Dialog';
import { useSending } from './useSending';

interface EntryFormProps {
  title: string;
  /** What its button says, and what it says while that is under way. */
  verb: string;
  verbUnderWay?: string;
  disabledBecause?: string;
  /** Rejects when the entry is refused. */
  onSend: () => Promise<unknown>;
  onClose: () => void;
  /** Headings, each with its field. */
  children: ReactNode;
}

/** Asks for a few things, and closes once they are taken. */
export function EntryDialog(props: EntryFormProps) {
  return (
    <Dialog label={props.title} className="narrow" isOpen onClose={props.onClose}>
      <EntryForm {...props} />
    </Dialog>
  );
}

/** Fills a narrow dialog. */
export function EntryForm(props: EntryFormProps) {
  const { title, verb, verbUnderWay = verb, disabledBecause, onSend, onClose, children } = props;
  const { refusal, isUnderWay, submit } = useSending(onSend, onClose);
  return (
    <form onSubmit={submit}>
      <header className="dialog-head">
        <h2 className="title">{title}</h2>
      </header>
      <div className="dialog-entries">
        {children}
        {refusal && <EntryError>{refusal}</EntryError>}
      </div>
      <div className="dialog-foot">
        <span className="grow" />
        <Button onClick={onClose}>Cancel</Button>
        <Button type="submit" look="main" keys="enter" disabledBecause={disabledBecause}>
          {isUnderWay ? verbUnderWay : verb}
        </Button>
      </div>
    </form>
  );
}

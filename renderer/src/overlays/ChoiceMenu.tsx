import { Check, ChevronDown } from 'lucide-react';
import { DropdownMenu } from 'radix-ui';
import { type ReactNode, useRef } from 'react';
import { Button, type ButtonProps } from '../components/basics/Button';
import { isFocusFree } from '../components/focus';

export interface MenuChoice<Id extends string> {
  id: Id;
  label: string;
  about?: string;
  /** Why it cannot be had now. */
  disabledBecause?: string;
}

export interface ChoiceListProps<Id extends string> {
  /** What is chosen: "Model". */
  label: string;
  choices: readonly MenuChoice<Id>[];
  value: Id;
  onChange: (id: Id) => void;
}

/** A small button that shows what is chosen, and opens the other possibilities. */
export function ChoiceMenu<Id extends string>({
  look,
  className,
  ...choice
}: ChoiceListProps<Id> & Pick<ButtonProps, 'look' | 'className'>) {
  const chosen = choice.choices.find(({ id }) => id === choice.value)?.label ?? choice.value;
  return (
    <ChoiceList {...choice}>
      <Button look={look} className={className} isSmall aria-label={`${choice.label}: ${chosen}`}>
        {chosen} <ChevronDown aria-hidden />
      </Button>
    </ChoiceList>
  );
}

/** The possibilities, opened by the button inside. */
export function ChoiceList<Id extends string>({
  label,
  choices,
  value,
  onChange,
  children,
}: ChoiceListProps<Id> & { children: ReactNode }) {
  const wasWritingRef = useRef<HTMLTextAreaElement>(undefined);
  const rememberField = () => {
    const focused = document.activeElement;
    wasWritingRef.current = focused instanceof HTMLTextAreaElement ? focused : undefined;
  };
  /** Whoever chose with the mouse while writing goes on writing; Enter would open the menu again. */
  const goOnWriting = (event: Event) => {
    if (!wasWritingRef.current || !isFocusFree()) return;
    event.preventDefault();
    wasWritingRef.current.focus();
    wasWritingRef.current = undefined;
  };
  return (
    <DropdownMenu.Root modal={false}>
      <DropdownMenu.Trigger asChild onPointerDown={rememberField}>
        {children}
      </DropdownMenu.Trigger>
      {/* In place, not at the end of the document: there it would stand outside every landmark. */}
      <DropdownMenu.Content
        className="menu"
        align="start"
        sideOffset={4}
        aria-label={label}
        onCloseAutoFocus={goOnWriting}
      >
        <DropdownMenu.RadioGroup value={value} onValueChange={(id) => onChange(id as Id)}>
          {choices.map((choice) => (
            <Possibility key={choice.id} isChosen={choice.id === value} {...choice} />
          ))}
        </DropdownMenu.RadioGroup>
      </DropdownMenu.Content>
    </DropdownMenu.Root>
  );
}

interface PossibilityProps extends MenuChoice<string> {
  isChosen: boolean;
}

function Possibility({ id, label, about, disabledBecause, isChosen }: PossibilityProps) {
  const note = disabledBecause ?? about;
  return (
    <DropdownMenu.RadioItem value={id} className="menu-item" disabled={disabledBecause !== undefined}>
      <span className="tick">{isChosen && <Check aria-hidden />}</span>
      <span className="grow">
        {label}
        {note && <small>{note}</small>}
      </span>
    </DropdownMenu.RadioItem>
  );
}

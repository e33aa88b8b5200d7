import { ChevronDown, Ellipsis, type LucideIcon } from 'lucide-react';
import { DropdownMenu } from 'radix-ui';
import type { ReactNode } from 'react';
import type { Action } from '../actions/action';
import { Button, type ButtonProps } from '../components/basics/Button';
import { Key } from '../components/basics/Key';

interface ActionMenuProps {
  /** Names the button where it has no text. */
  label: string;
  actions: readonly Action[];
  children?: ReactNode;
  look?: ButtonProps['look'];
  icon?: LucideIcon;
}

/** A button that opens a list of actions. */
export function ActionMenu({ label, actions, children, look = 'bare', icon = Ellipsis }: ActionMenuProps) {
  return (
    <DropdownMenu.Root modal={false}>
      <DropdownMenu.Trigger asChild>
        {children ? (
          <Button look={look} isSmall>
            {children} <ChevronDown aria-hidden />
          </Button>
        ) : (
          <Button look={look} isSmall icon={icon} aria-label={label} />
        )}
      </DropdownMenu.Trigger>
      {/* In place, not at the end of the document: there it would stand outside every landmark. */}
      <DropdownMenu.Content
        className="menu"
        align={children ? 'start' : 'end'}
        sideOffset={4}
        collisionPadding={8}
        aria-label={label}
      >
        {actions.map((action) => (
          <ActionMenuItem key={action.id} {...action} />
        ))}
      </DropdownMenu.Content>
    </DropdownMenu.Root>
  );
}

function ActionMenuItem({ label, icon: Icon, keys, disabledBecause, run }: Action) {
  const reason = disabledBecause?.();
  return (
    <DropdownMenu.Item className="menu-item" disabled={reason !== undefined} onSelect={() => void run()}>
      {Icon && <Icon aria-hidden />}
      <span className="grow">
        {label}
        {reason && <small>{reason}</small>}
      </span>
      {keys && <Key of={keys} />}
    </DropdownMenu.Item>
  );
}

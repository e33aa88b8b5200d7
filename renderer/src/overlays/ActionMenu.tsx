import { ChevronDown, Ellipsis, type LucideIcon } from 'lucide-react';
import { ContextMenu, DropdownMenu } from 'radix-ui';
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
  /** The edge of the button from which the list goes inwards. */
  align?: 'start' | 'end';
}

/** A button that opens a list of actions. */
export function ActionMenu(props: ActionMenuProps) {
  const { label, actions, children, look = 'bare', icon = Ellipsis } = props;
  const { align = children ? 'start' : 'end' } = props;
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
        align={align}
        sideOffset={4}
        collisionPadding={8}
        aria-label={label}
      >
        {actions.map((action) => (
          <ActionMenuItem key={action.id} Item={DropdownMenu.Item} {...action} />
        ))}
      </DropdownMenu.Content>
    </DropdownMenu.Root>
  );
}

interface RightClickMenuProps {
  label: string;
  /** Of what was clicked. Without any, nothing opens. */
  actions: readonly Action[];
  /** One element. */
  children: ReactNode;
}

/** The same list where one clicks with the other button. */
export function RightClickMenu({ label, actions, children }: RightClickMenuProps) {
  return (
    <ContextMenu.Root modal={false}>
      <ContextMenu.Trigger asChild>{children}</ContextMenu.Trigger>
      {actions.length > 0 && (
        <ContextMenu.Content className="menu" collisionPadding={8} aria-label={label}>
          {actions.map((action) => (
            <ActionMenuItem key={action.id} Item={ContextMenu.Item} {...action} />
          ))}
        </ContextMenu.Content>
      )}
    </ContextMenu.Root>
  );
}

type ItemProps = Action & { Item: typeof DropdownMenu.Item | typeof ContextMenu.Item };

function ActionMenuItem({ Item, label, icon: Icon, keys, disabledBecause, run }: ItemProps) {
  const reason = disabledBecause?.();
  return (
    <Item className="menu-item" disabled={reason !== undefined} onSelect={() => void run()}>
      {Icon && <Icon aria-hidden />}
      <span className="grow">
        {label}
        {reason && <small>{reason}</small>}
      </span>
      {keys && <Key of={keys} />}
    </Item>
  );
}

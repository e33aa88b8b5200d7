/*
 * A small label with an optional icon, styled through class names alone.
 */
import type { LucideIcon } from 'lucide-react';
import type { ReactNode } from 'react';
import { classes } from '../classes';

interface ChipProps {
  children: ReactNode;
  icon?: LucideIcon;
  /** For what is typed somewhere, such as a branch. */
  isCode?: boolean;
  /**
   * Used directly as a class name, so a new ink needs a matching style.
   */
  ink?: 'green' | 'ochre' | 'blue';
  className?: string;
}

export function Chip({ children, icon: Icon, isCode, ink, className }: ChipProps) {
  return (
    <span className={classes('chip', isCode && 'mono', ink, className)}>
      {Icon && <Icon aria-hidden />}
      {children}
    </span>
  );
}

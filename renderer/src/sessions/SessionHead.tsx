import { GitBranch } from 'lucide-react';
import type { ReactNode } from 'react';
import type { Session } from '../../../shared/types/session';
import { Chip } from '../components/basics/Chip';
import { SheetHead } from '../frame/Sheet';

/** Heads every sheet of a session: its name and branch, and at the right what belongs to the sheet. */
export function SessionHead({ session, children }: { session: Session; children?: ReactNode }) {
  const { name, worktreeName, inPlace, isMainRepo } = session;
  const hasWorktree = !inPlace && !isMainRepo;
  return (
    <SheetHead
      title={name}
      facts={
        (!hasWorktree || name !== worktreeName) && (
          <Chip icon={hasWorktree ? GitBranch : undefined} isCode={hasWorktree} className="wide-only">
            {hasWorktree ? worktreeName : 'in the project itself'}
          </Chip>
        )
      }
    >
      {children}
    </SheetHead>
  );
}

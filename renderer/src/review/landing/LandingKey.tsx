import { useContext } from 'react';
import type { Session } from '../../../../shared/types/session';
import { ActionButton } from '../../actions/ActionButton';
import type { Action } from '../../actions/action';
import { performShortcut, useActions } from '../../actions/keyboard';
import { ArrangementContext } from '../../frame/ArrangementContext';
import { hasNothingToLand } from './readiness';
import { useStanding } from './useStanding';

/** Where the landing panel has no room beside the sheet, its key first brings it there: nobody lands unseen. */
export function LandingKey({ session }: { session: Session }) {
  return useContext(ArrangementContext).aside ? null : <OpenLanding session={session} />;
}

function OpenLanding({ session }: { session: Session }) {
  const standing = useStanding(session);
  const open: Action = {
    id: 'review.openLanding',
    // The panel has other ways to end the work, too, so it opens all the same.
    label: hasNothingToLand(standing) ? 'Nothing to land' : 'Land',
    keys: 'mod+shift+l',
    run: () => performShortcut('toggleRightRail'),
  };
  useActions([open]);
  return <ActionButton action={open} isSmall />;
}

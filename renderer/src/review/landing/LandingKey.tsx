import { useContext } from 'react';
import { ActionButton } from '../../actions/ActionButton';
import type { Action } from '../../actions/action';
import { performShortcut, useActions } from '../../actions/keyboard';
import { ArrangementContext } from '../../frame/ArrangementContext';

/** Where the landing panel has no room beside the sheet, its key first brings it there: nobody lands unseen. */
export function LandingKey() {
  return useContext(ArrangementContext).aside ? null : <OpenLanding />;
}

function OpenLanding() {
  const open: Action = {
    id: 'review.openLanding',
    label: 'Land',
    keys: 'mod+shift+l',
    run: () => performShortcut('toggleRightRail'),
  };
  useActions([open]);
  return <ActionButton action={open} isSmall />;
}

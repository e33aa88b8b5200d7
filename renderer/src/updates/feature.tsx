/** New versions of the program: which one runs, and what is heard of the next. */

import { useEffect } from 'react';
import { pushes } from '../data/requests';
import type { Feature } from '../features';
import { showToast } from '../overlays/toastMessages';
import { updateNews } from './updateNews';

export const feature: Feature = {
  Background: () => {
    useEffect(
      () =>
        pushes.updates.onEvent((event) => {
          updateNews.set(event);
          if (event.kind !== 'downloaded') return;
          showToast({ text: `Halvoran ${event.version} is here. Settings, Updates and backups, starts it.` });
        }),
      [],
    );
    return null;
  },
};

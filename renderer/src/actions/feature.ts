import { useEffect } from 'react';
import { isRecord } from '../../../shared/utils/isRecord';
import { useSettings } from '../data/useSettings';
import type { Feature } from '../features';
import { shortcutOverrides } from './shortcuts';

/** Keys follow the settings. */
export const feature: Feature = {
  Background: () => {
    const keyboardShortcuts = useSettings()?.keyboardShortcuts;
    // Somebody may have written anything into the file.
    useEffect(
      () => shortcutOverrides.set(isRecord(keyboardShortcuts) ? keyboardShortcuts : {}),
      [keyboardShortcuts],
    );
    return null;
  },
};

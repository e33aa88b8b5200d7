import { useEffect } from 'react';
import { classes } from '../../components/classes';
import { changeSettings } from '../../data/changeSettings';
import { useValue } from '../../data/store';
import { useSettings } from '../../data/useSettings';
import { chooseTheme, THEMES, type Theme, theme } from '../../frame/theme';
import { attempt } from '../../overlays/toastMessages';
import type { Setting } from '../setting';

const LOOKS: Record<Theme, [name: string, about: string]> = {
  paper: ['Paper', 'ink on paper'],
  light: ['Light', 'plain and bright'],
  dark: ['Dark', 'the paper at night'],
};

/** A browser that ends too soon may forget what it last painted with. The settings do not. */
export function LastingLooks() {
  const settings = useSettings();
  const saved = THEMES.find((name) => name === settings?.theme);
  useEffect(() => {
    if (saved && saved !== theme.get()) chooseTheme(saved);
  }, [saved]);
  return null;
}

export const looks: Setting = {
  id: 'theme',
  name: 'Looks',
  words: 'theme colours dark light paper appearance',
  Entry: () => {
    const current = useValue(theme);
    const choose = (look: Theme) => {
      chooseTheme(look);
      void attempt(() => changeSettings(() => ({ theme: look }))); // agents' terminals take their colours from it
    };
    return (
      <div className="looks">
        {(Object.keys(LOOKS) as Theme[]).map((look) => (
          <button
            key={look}
            type="button"
            className={classes('look', look === current && 'on')}
            aria-pressed={look === current}
            onClick={() => choose(look)}
          >
            <span className={classes('preview', look)} aria-hidden>
              <i className="rail-side">
                <u />
                <u />
                <u />
              </i>
              <i className="sheet-side">
                <em>Aa</em>
                <u />
                <u />
                <b />
              </i>
            </span>
            <b>{LOOKS[look][0]}</b> <span className="dim">{LOOKS[look][1]}</span>
          </button>
        ))}
      </div>
    );
  },
};

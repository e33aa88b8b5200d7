/*
 * Lets a person pick the look of the program and keeps that look in two places: the `theme` store,
 * which paints at once, and the settings, which outlast the browser's memory. `choose` writes
 * both. `LastingLooks` draws nothing, but carries a saved look back into the store and follows the
 * system's looks.
 */
import { useEffect } from 'react';
import { Choice } from '../../components/basics/Choice';
import { classes } from '../../components/classes';
import { changeSettings } from '../../data/changeSettings';
import { useValue } from '../../data/store';
import { useSettings } from '../../data/useSettings';
import { chooseTheme, followedSystem, followSystem, THEMES, type Theme, theme } from '../../frame/theme';
import { attempt } from '../../overlays/toastMessages';
import type { Setting } from '../setting';

const LOOKS: Record<Theme, [name: string, about: string]> = {
  paper: ['Paper', 'ink on paper'],
  light: ['Light', 'plain and bright'],
  dark: ['Dark', 'the paper at night'],
};

const choose = (look: Theme) => {
  chooseTheme(look);
  void attempt(() => changeSettings(() => ({ theme: look }))); // agents' terminals take their colours from it
};

/** A browser that ends too soon may forget what it last painted with. The settings do not. */
export function LastingLooks() {
  const settings = useSettings();
  // Undefined while the settings are unread or name an unknown theme; the look on screen then
  // stays.
  const saved = THEMES.find((name) => name === settings?.theme);
  // Uses `chooseTheme`, as a look that came from the settings need not be saved again. It depends
  // on `saved` alone: if it also ran when the theme changed, a fresh pick would be undone before
  // its save arrives.
  useEffect(() => {
    if (saved && saved !== theme.get()) chooseTheme(saved);
  }, [saved]);
  const isRead = settings !== undefined;
  // Waits for the settings, so that the effect above has applied the saved look first. The boolean
  // keeps later changes of the settings from subscribing anew.
  useEffect(
    () => (isRead ? followSystem((wanted) => wanted !== theme.get() && choose(wanted)) : undefined),
    [isRead],
  );
  return null;
}

export const looks: Setting = {
  id: 'theme',
  name: 'Looks',
  words: 'theme colours dark light paper appearance',
  Entry: () => {
    const current = useValue(theme);
    const isFollowing = useValue(followedSystem) !== undefined;
    // The look for the day is the current one if that is light, otherwise paper, so following from
    // dark gives paper by day.
    const follow = (isOn: boolean) =>
      followedSystem.set(isOn ? { byDay: current === 'light' ? 'light' : 'paper' } : undefined);
    return (
      <div className="looks">
        {(Object.keys(LOOKS) as Theme[]).map((look) => (
          <button
            key={look}
            type="button"
            className={classes('look', look === current && 'on')}
            aria-pressed={look === current}
            onClick={() => {
              follow(false); // or the system would take it back
              choose(look);
            }}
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
        <Choice isPicked={isFollowing} onChange={follow}>
          Dark whenever the system is dark
        </Choice>
      </div>
    );
  },
};

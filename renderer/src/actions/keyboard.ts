import { createContext, useContext, useEffect, useLayoutEffect, useRef } from 'react';
import type { AskDesk } from '../asks/askDesk';
import { PaceContext } from '../data/store';
import { showToast } from '../overlays/toastMessages';
import type { Action } from './action';
import { answerNumber, bareNumber, focusOf, keepsEscape, leavesEnter, reachesPage } from './keyReach';
import { firesKeys, platform } from './shortcuts';

type ActionSource = () => readonly Action[];

/** The frame's own actions, above them those of the open screen, and above both every open dialog. */
export const KEY_LAYERS = { frame: 0, screen: 1, firstDialog: 2 } as const;

const layers: Set<ActionSource>[] = [];

export const KeyLayerContext = createContext<number>(KEY_LAYERS.frame);

export function addActions(source: ActionSource, layer: number = KEY_LAYERS.frame): () => void {
  const sources = layers[layer] ?? new Set();
  layers[layer] = sources.add(source);
  return () => sources.delete(source);
}

/** While somebody listens here, keys do nothing else: the person is choosing new ones. */
export const keyListener: { current: ((event: KeyboardEvent) => void) | undefined } = { current: undefined };

const isDialogOpen = (): boolean =>
  layers.some((sources, layer) => layer >= KEY_LAYERS.firstDialog && sources.size > 0);

/** What can be done right now, the nearest first. A dialog lets nothing below it be done. */
export function actionsInReach(): Action[] {
  const open = layers.filter((sources) => sources.size > 0);
  const reached = isDialogOpen() ? open.slice(-1) : open.reverse();
  return reached.flatMap((sources) => [...sources].flatMap((source) => source()));
}

/** Offers actions to keys and palette while the component is on the screen. */
export function useActions(actions: readonly Action[]): void {
  const layer = useContext(KeyLayerContext);
  const isVisible = useContext(PaceContext) === 'frame';
  const latest = useRef(actions);
  useLayoutEffect(() => {
    latest.current = actions;
  });
  useEffect(() => (isVisible ? addActions(() => latest.current, layer) : undefined), [isVisible, layer]);
}

/** A question that the program lays over the page has all keys: none may answer an agent beneath it. */
const isSystemAsking = (): boolean => document.querySelector('dialog[open]') !== null;

/** Gives the keys of the whole window to whom they belong: the front ask, then the actions in reach. */
export function listenToKeys(asks: AskDesk): () => void {
  const listen = (event: KeyboardEvent) => {
    if (event.isComposing || event.defaultPrevented || isSystemAsking()) return;
    if (keyListener.current) {
      event.preventDefault();
      event.stopPropagation();
      return keyListener.current(event);
    }
    if (answerAsk(event, asks) || runAction(event)) {
      event.preventDefault();
      event.stopPropagation();
    }
  };
  // Before the focused element: a terminal would keep every key it can use.
  window.addEventListener('keydown', listen, true);
  return () => window.removeEventListener('keydown', listen, true);
}

function answerAsk(event: KeyboardEvent, asks: AskDesk): boolean {
  if (event.repeat) return false;
  const isEnter = event.key === 'Enter' && !hasModifier(event);
  if (isEnter && !isDialogOpen() && leavesEnter(event.target)) return asks.confirm();
  const bare = isDialogOpen() ? undefined : bareNumber(event, focusOf(event.target));
  const number = answerNumber(event, platform) ?? bare;
  return number !== undefined && asks.pressKey(number);
}

function runAction(event: KeyboardEvent): boolean {
  if (!reachesPage(event, focusOf(event.target), platform)) return false;
  if (event.key === 'Enter' && !hasModifier(event) && !leavesEnter(event.target)) return false;
  if (event.key === 'Escape' && keepsEscape(event.target)) return false;
  const action = actionsInReach().find(({ keys }) => keys && firesKeys(event, keys));
  if (!action) return false;
  // Only moving through a list goes on while the key is held.
  if (!event.repeat || action.isOnlyKey) perform(action);
  return true;
}

const hasModifier = ({ metaKey, ctrlKey, altKey, shiftKey }: KeyboardEvent): boolean =>
  metaKey || ctrlKey || altKey || shiftKey;

/** Says why, when the action does not apply. */
export function perform({ disabledBecause, run }: Action): void {
  const reason = disabledBecause?.();
  if (reason) showToast({ text: reason });
  else void run();
}

/** For a button of the frame whose action belongs to a feature: does what its key would do. */
export function performShortcut(keys: string): void {
  const action = actionsInReach().find((offered) => offered.keys === keys);
  if (action) perform(action);
}

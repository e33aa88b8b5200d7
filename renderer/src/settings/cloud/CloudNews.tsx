/*
 * Draws nothing, but shows a toast with a way to the cloud settings when the account is revoked or
 * deletions are held back.
 */
import { useEffect } from 'react';
import { showToast } from '../../overlays/toastMessages';
import { openSettings } from '../sought';
import { useAccount, useSync } from './cloudData';

/** Tells what nobody would look for in the settings, once when it begins. */
export function CloudNews() {
  const isRevoked = useAccount()?.display === 'revoked';
  const isHeld = useSync()?.projects.some(({ heldDeletes }) => heldDeletes > 0) ?? false;
  useEffect(() => {
    if (isRevoked) tell('This computer was signed out of the cloud from elsewhere.');
  }, [isRevoked]);
  // Depends on the boolean, not the count: going from 2 held deletions to 5 tells nothing new.
  useEffect(() => {
    if (isHeld) tell('You deleted much at once. Your other computers wait until you say that it is meant.');
  }, [isHeld]);
  return null;
}

const tell = (text: string) =>
  showToast({ text, wayOut: { label: 'Open Settings', run: () => openSettings('cloud') } });

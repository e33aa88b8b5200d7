/*
 * Compares the waiting asks with those of the previous pass and announces the new ones as one
 * urgent text. The same component draws that text in an alert region, beside a status region for
 * calm messages.
 */
import { useEffect, useRef } from 'react';
import { useAsks } from '../asks/useAsks';
import { useValue } from '../data/store';
import { announce, announcements } from './announcements';

/** For screen readers. A new ask is read out once; streamed text never is. */
export function Announcements() {
  const { waiting } = useAsks();
  const known = useRef(new Set<string>());
  useEffect(() => {
    const fresh = waiting.filter(({ id }) => !known.current.has(id));
    // Replaced, not added to, so an ask that leaves the list and comes back under the same id is
    // read out again.
    known.current = new Set(waiting.map(({ id }) => id));
    if (fresh.length > 0) {
      announce(
        fresh.map(({ title, asker, question }) => `${title}. ${asker}: ${question}`).join(' '),
        'urgent',
      );
    }
  }, [waiting]);
  return (
    <>
      <div className="unseen" role="alert">
        {useValue(announcements.urgent)}
      </div>
      <div className="unseen" role="status">
        {useValue(announcements.calm)}
      </div>
    </>
  );
}

/*
 * Lists an item's issues by tracker name and number, and renders nothing without links. An issue
 * without a `url` shows its number as plain text. The provider is the key, so each provider may
 * occur once in `links`.
 */
import { ExternalLink } from 'lucide-react';
import { type EntityTrackerLink, TRACKER_NAMES } from '../../../shared/types/trackerSync';

/** The numbers of an item's issues, which lead to them. */
export function IssueLinks({ links }: { links: readonly EntityTrackerLink[] }) {
  if (links.length === 0) return null;
  return (
    <p className="row-x issue-links">
      {links.map(({ provider, identifier, url }) => (
        <span key={provider}>
          <span className="dim">{TRACKER_NAMES[provider]}</span>{' '}
          {url ? (
            <a href={url} target="_blank" rel="noreferrer">
              {identifier} <ExternalLink aria-hidden />
            </a>
          ) : (
            identifier
          )}
        </span>
      ))}
    </p>
  );
}

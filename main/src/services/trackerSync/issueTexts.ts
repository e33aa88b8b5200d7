/** What we add to texts that travel: where an imported item comes from, and by which key a create is found again. */
import { TRACKER_NAMES, TRACKER_PROVIDERS, type TrackerProvider } from '../../../../shared/types/trackerSync';

export interface IssueOrigin {
  provider: TrackerProvider;
  externalId: string;
}

export function provenanceMarker(provider: TrackerProvider, externalId: string): string {
  return `halvoran:tracker ${provider}:${externalId}`;
}

/** Ends the body of an imported item and never goes back to the tracker. */
export function provenanceFooter(provider: TrackerProvider, externalId: string): string {
  return `---\n<!-- ${provenanceMarker(provider, externalId)} -->\nImported from ${TRACKER_NAMES[provider]}`;
}

const FOOTER = new RegExp(
  `(?:^|\\n)---\\n<!-- halvoran:tracker (${TRACKER_PROVIDERS.join('|')}):([^\\n]+) -->\\nImported from [^\\n]+\\s*$`,
);

/** A body without its footer. A marker that stands anywhere else was typed by somebody and proves nothing. */
export function splitBody(body: string | null): {
  description: string | null;
  footer: string | null;
  origin: IssueOrigin | null;
} {
  const found = FOOTER.exec(body ?? '');
  if (!body || !found) return { description: body || null, footer: null, origin: null };
  const [footer, provider, externalId] = found;
  return {
    description: body.slice(0, found.index).trimEnd() || null,
    footer: footer.trim(),
    origin: { provider: provider as TrackerProvider, externalId: externalId! },
  };
}

export function joinBody(description: string | null, footer: string | null): string {
  return [description, footer].filter(Boolean).join('\n\n');
}

const SYNC_MARKER = /(?:^|\n[ \t]*\n)halvoran-sync: (\S+)\s*$/;

/** For trackers that don't take our key as the id of a new issue. */
export function withSyncMarker(description: string | null, clientKey: string): string {
  return joinBody(description, `halvoran-sync: ${clientKey}`);
}

/** Only the last paragraph is a marker. */
export function splitSyncMarker(text: string | null): {
  description: string | null;
  clientKey: string | null;
} {
  const found = SYNC_MARKER.exec(text ?? '');
  if (!text || !found) return { description: text || null, clientKey: null };
  return { description: text.slice(0, found.index) || null, clientKey: found[1]! };
}

/** Trackers trim texts and end lines in their own way, which is no change. */
export function normalizeDescription(description: string | null | undefined): string {
  return (description ?? '')
    .replace(/\r\n?/g, '\n')
    .replace(/[ \t]+$/gm, '')
    .trim();
}

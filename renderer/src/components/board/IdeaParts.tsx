import { classes } from '../classes';

export interface IdeaPart {
  /** "Spec", "Prototype", "Architecture", "Epics", "Stories" */
  name: string;
  state: 'none' | 'working' | 'complete' | 'skipped' | 'old';
}

const LOOKS = { none: undefined, working: 'now', complete: 'full', skipped: 'skip', old: 'old' } as const;
const WORDS = {
  none: 'not begun',
  working: 'in work',
  complete: 'complete',
  skipped: 'skipped',
  old: 'out of date',
} as const;

/** How far an idea has been thought through, one bar for each of its parts. */
export function IdeaParts({ parts }: { parts: readonly IdeaPart[] }) {
  const inWords = parts.map(({ name, state }) => `${name} ${WORDS[state]}`).join(', ');
  return (
    <span className="parts" role="img" aria-label={inWords} title={inWords}>
      {parts.map(({ name, state }) => (
        <i key={name} className={classes(LOOKS[state])} />
      ))}
    </span>
  );
}

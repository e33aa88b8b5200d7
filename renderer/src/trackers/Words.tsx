/*
 * Lets the person match our priorities and kinds with the words of the tracker. The words come
 * from a query for this connection, the present choices from the connection itself. `Words`
 * prepares one table for each mapping, and `WordTable` turns a choice into a whole new
 * `toProvider`, which is saved at once.
 */
import { useQuery } from '@tanstack/react-query';
import { BACKLOG_CATEGORIES, BACKLOG_PRIORITIES, type BacklogCategory } from '../../../shared/types/backlog';
import type { ConnectionSummary, FieldMapping, TrackerProvider } from '../../../shared/types/trackerSync';
import { queries } from '../data/mainProcess';
import { ChoiceMenu } from '../overlays/ChoiceMenu';
import { changeConnection, nameOf } from './connections';

/** Trackers that count their priorities show people words for them. */
const PRIORITY_WORDS: Partial<Record<TrackerProvider, Record<string, string>>> = {
  linear: { '0': 'No priority', '1': 'Urgent', '2': 'High', '3': 'Medium', '4': 'Low' },
  beads: { '0': 'P0', '1': 'P1', '2': 'P2', '3': 'P3', '4': 'P4' },
};

const KINDS: Record<BacklogCategory, string> = {
  feature: 'Something new',
  bug: 'A defect',
  chore: 'Upkeep',
};

/**
 * The id of the choice `None`, also shown when a saved word is no longer among those of the
 * tracker.
 */
const NONE = '';

/** What our priorities and kinds are called in the tracker. */
export function Words({ connection }: { connection: ConnectionSummary }) {
  const { id: connectionId, provider, priorityMapping, categoryMapping } = connection;
  const { data: options } = useQuery({
    ...queries.tracker.wizardFieldOptions.queryOptions({ connectionId }),
    retry: false,
  });
  // Covers loading as well as failure: both tables are left out until the tracker's words are
  // known.
  if (!options) return null;
  // With `linear`, `1` reads as Urgent. Other providers, and tokens without an entry, show the
  // token itself. Just the label changes, the id that is saved stays the token.
  const inWords = (token: string) => PRIORITY_WORDS[provider]?.[token] ?? token;
  return (
    <>
      <WordTable
        title="Priorities"
        tracker={nameOf(connection)}
        locals={BACKLOG_PRIORITIES.map((id) => ({ id, label: id }))}
        tokens={options.priorities.map((id) => ({ id, label: inWords(id) }))}
        mapping={priorityMapping}
        onChange={(toProvider) => void changeConnection(connection, { priorityMapping: { toProvider } })}
      />
      {options.categories && (
        <WordTable
          title="Kinds"
          tracker={nameOf(connection)}
          locals={BACKLOG_CATEGORIES.map((id) => ({ id, label: KINDS[id] }))}
          tokens={options.categories.map((id) => ({ id, label: id }))}
          mapping={categoryMapping}
          onChange={(toProvider) => void changeConnection(connection, { categoryMapping: { toProvider } })}
        />
      )}
    </>
  );
}

interface WordTableProps<Local extends string> {
  title: string;
  tracker: string;
  locals: readonly { id: Local; label: string }[];
  tokens: readonly { id: string; label: string }[];
  mapping: FieldMapping<Local>;
  onChange: (toProvider: FieldMapping<Local>['toProvider']) => void;
}

/**
 * Generic over our own ids, so priorities and kinds share one table and each keeps its own type of
 * mapping.
 */
function WordTable<Local extends string>(props: WordTableProps<Local>) {
  const { title, tracker, locals, tokens, mapping, onChange } = props;
  // Compares without regard to case but answers with the tracker's own spelling, since the menu
  // finds its value by id. A saved `high` thus selects `High`. An entry that is null or absent
  // matches nothing.
  const known = (token: string | null | undefined) =>
    tokens.find(({ id }) => id.toLowerCase() === token?.toLowerCase())?.id ?? NONE;
  // Each choice copies the other entries of the mapping and replaces its own, so the caller gets
  // the full mapping and can store it as it is.
  return (
    <>
      <h3 className="h4">{title}</h3>
      <table className="tbl columns">
        <thead className="unseen">
          <tr>
            <th>Here</th>
            <th>{tracker}</th>
          </tr>
        </thead>
        <tbody>
          {locals.map(({ id, label }) => (
            <tr key={id}>
              <td>{label}</td>
              <td>
                <ChoiceMenu
                  look="bare"
                  label={label}
                  choices={[...tokens, { id: NONE, label: 'None' }]}
                  value={known(mapping.toProvider[id])}
                  onChange={(token) => onChange({ ...mapping.toProvider, [id]: token || null })}
                />
              </td>
            </tr>
          ))}
        </tbody>
      </table>
    </>
  );
}

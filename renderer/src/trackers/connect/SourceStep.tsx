/*
 * Lets the person pick one part of the tracker and then say which of its issues are meant. A pick
 * goes up through onPick, and the second half appears once the caller hands back a scope with the
 * states and issues of that part. The choice is a mode with a set of ids, and the mode decides
 * whether these are ids of people or of issues. The words of the search are the one thing kept in
 * here.
 */
import { useState } from 'react';
import type {
  ConnectionSummary,
  SelectionMode,
  TrackerGroup,
  TrackerGroupListing,
  TrackerIssueHead,
  TrackerState,
} from '../../../../shared/types/trackerSync';
import { Choice } from '../../components/basics/Choice';
import { Field } from '../../components/basics/Field';
import { Segments } from '../../components/basics/Segments';
import { counted } from '../../components/words';
import { goTo } from '../../frame/journey';
import { matching } from '../../overlays/palette/findings';
import { placeOfConnection } from '../connections';
import { type Chosen, countBy } from './arriving';
import { connecting } from './opened';

/** A part of the tracker, and what is in it now. */
export interface Scope {
  group: TrackerGroup;
  states: readonly TrackerState[];
  issues: readonly TrackerIssueHead[];
}

interface SourceStepProps {
  sections: TrackerGroupListing['sections'];
  connections: readonly ConnectionSummary[];
  /**
   * Undefined until a part was picked and both its states and its issues have come.
   */
  scope: Scope | undefined;
  chosen: Chosen;
  onPick: (group: TrackerGroup) => void;
  onChoose: (chosen: Chosen) => void;
}

export function SourceStep({ sections, connections, scope, chosen, onPick, onChoose }: SourceStepProps) {
  // Both ids have to agree. A connection with the same containerId but another narrowId leaves the
  // group free to be picked, and one without a source matches nothing.
  const connectionTo = ({ selection }: TrackerGroup) =>
    connections.find(
      ({ source }) => source?.containerId === selection.containerId && source.narrowId === selection.narrowId,
    );
  const open = (connection: ConnectionSummary) => {
    // Ends the connecting that was begun; what was chosen in it is not taken along to the other
    // connection.
    connecting.set(undefined);
    goTo(placeOfConnection(connection));
  };
  // Sections without groups are left out, so no empty frame is drawn. A change of mode starts with
  // an empty set, because ids of people would mean nothing among ids of issues.
  return (
    <>
      <div className="sources">
        {sections
          .filter(({ groups }) => groups.length > 0)
          .map(({ label, groups }) => (
            <fieldset key={label}>
              <legend className="dim">{label}</legend>
              {groups.map((group) => {
                const connection = connectionTo(group);
                // A group that is connected already becomes a link to its connection and not a
                // choice, so it cannot be picked a second time here.
                return connection ? (
                  <button
                    key={group.id}
                    type="button"
                    className="line line-link"
                    onClick={() => open(connection)}
                  >
                    <span className="cut">{group.name}</span>
                    <span className="meta">is connected, open it</span>
                  </button>
                ) : (
                  <Choice
                    key={group.id}
                    kind="radio"
                    name="source"
                    isPicked={scope?.group.id === group.id}
                    onChange={() => onPick(group)}
                  >
                    {group.name}
                  </Choice>
                );
              })}
            </fieldset>
          ))}
      </div>
      {scope && (
        <>
          <Segments<SelectionMode>
            label="Which issues"
            options={[
              { id: 'all', label: 'Every issue' },
              { id: 'assignee', label: 'Those of some people' },
              { id: 'manual', label: 'The ones I pick' },
            ]}
            value={chosen.mode}
            onChange={(mode) => onChoose({ mode, ids: new Set() })}
          />
          {chosen.mode === 'assignee' && <People issues={scope.issues} chosen={chosen} onChoose={onChoose} />}
          {chosen.mode === 'manual' && <Issues issues={scope.issues} chosen={chosen} onChoose={onChoose} />}
        </>
      )}
    </>
  );
}

interface ChoosingProps extends Pick<SourceStepProps, 'chosen' | 'onChoose'> {
  issues: readonly TrackerIssueHead[];
}

function People({ issues, chosen, onChoose }: ChoosingProps) {
  // Issues without an assignee are counted too, but under a key that no row below asks for.
  const counts = countBy(issues, ({ assignee }) => assignee?.id ?? '');
  // One entry for each person, in the order in which they first turn up among the issues. Somebody
  // without an issue in this part is therefore not offered.
  const people = new Map(issues.flatMap(({ assignee }) => (assignee ? [[assignee.id, assignee]] : [])));
  if (people.size === 0) return <p className="dim">Nobody has one yet.</p>;
  return (
    <div className="picks">
      {[...people.values()].map(({ id, name }) => (
        <Choice
          key={id}
          isPicked={chosen.ids.has(id)}
          onChange={(isPicked) => onChoose(toggled(chosen, id, isPicked))}
        >
          {name} <span className="dim">{counts.get(id)}</span>
        </Choice>
      ))}
    </div>
  );
}

/**
 * Bounds the rows that are drawn, not the search: of 250 found issues 100 are shown and the line
 * below speaks of 150 more.
 */
const MOST_SHOWN = 100;

function Issues({ issues, chosen, onChoose }: ChoosingProps) {
  const [words, setWords] = useState('');
  // Looks through all issues of the part and not just the rows shown, by identifier and title
  // together. Issues that the words hide stay picked, as the search does not touch the ids.
  const found = words ? matching(issues, words, ({ identifier, title }) => `${identifier} ${title}`) : issues;
  return (
    <>
      <Field
        label="Find an issue"
        placeholder="Find an issue"
        value={words}
        onChange={({ currentTarget }) => setWords(currentTarget.value)}
      />
      <div className="picks">
        {found.slice(0, MOST_SHOWN).map(({ externalId, identifier, title }) => (
          <Choice
            key={externalId}
            isPicked={chosen.ids.has(externalId)}
            onChange={(isPicked) => onChoose(toggled(chosen, externalId, isPicked))}
          >
            <span className="dim">{identifier}</span> <span className="cut">{title}</span>
          </Choice>
        ))}
      </div>
      {found.length > MOST_SHOWN && (
        <p className="dim">{counted(found.length - MOST_SHOWN, 'more issue')}. Type to find them.</p>
      )}
    </>
  );
}

/**
 * Gives back a new choice with one id put in or taken out. The set it gets belongs to the draft's
 * state, so it is copied and never changed in place. Adding an id that is there, or removing one
 * that is not, changes nothing.
 */
function toggled({ mode, ids }: Chosen, id: string, isPicked: boolean): Chosen {
  const next = new Set(ids);
  if (isPicked) next.add(id);
  else next.delete(id);
  return { mode, ids: next };
}

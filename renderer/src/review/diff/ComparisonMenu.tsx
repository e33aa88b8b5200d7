/*
 * Offers the refs that a session's changes can be compared with. Two queries, the landing target
 * and the known bases, are merged into one list without repeats. The pick is stored in comparisons
 * under the session's id, where useChanges reads it as part of its query key, so a new choice
 * leads to another reading of the changes.
 */
import { useQuery } from '@tanstack/react-query';
import type { Session } from '../../../../shared/types/session';
import type { ComparisonBases } from '../../../../shared/types/sessionGit';
import { ago } from '../../components/time';
import { queries } from '../../data/mainProcess';
import { useRecord } from '../../data/store';
import { ChoiceMenu, type MenuChoice } from '../../overlays/ChoiceMenu';
import { comparisons, landingTargetQuery } from './changeQueries';

/** What the changes are compared with. */
export function ComparisonMenu({ session }: { session: Session }) {
  const { data: target } = useQuery(landingTargetQuery(session));
  const { data: bases } = useQuery({
    ...queries.sessionGit.getComparisonBases.queryOptions({ sessionId: session.id }),
  });
  const chosen = useRecord(comparisons, session.id);
  // The menu waits for the bases alone. A target that arrives later moves to the front of the
  // list.
  const choices = bases ? choicesFrom(bases, target ?? undefined) : [];
  if (choices.length === 0) return null;
  return (
    <ChoiceMenu
      label="Comparison"
      className="roomy-only"
      choices={choices}
      value={chosen ?? choices[0]!.id}
      onChange={(ref) => comparisons.set(session.id, ref)}
    />
  );
}

/** The first is what it is compared with unless somebody chooses. */
function choicesFrom(bases: ComparisonBases, target: string | undefined): MenuChoice<string>[] {
  const { localDefault, originDefault, branchPoint } = bases;
  const choices = new Map<string, MenuChoice<string>>();
  // The first entry for a ref wins: if target and localDefault are both "main", one entry stays,
  // with "Where it lands" below it.
  const add = (ref: string | undefined, about?: string, name = ref) => {
    if (ref && !choices.has(ref)) choices.set(ref, { id: ref, label: `Compare with ${name}`, about });
  };
  add(target, 'Where it lands');
  add(branchPoint?.ref, `Commit ${branchPoint?.shortSha}`, 'its beginning');
  add(localDefault?.ref);
  const fetchedAt = originDefault?.fetchedAt;
  add(originDefault?.ref, fetchedAt ? `Last fetched: ${ago(Date.parse(fetchedAt), Date.now())}` : undefined);
  return [...choices.values()];
}

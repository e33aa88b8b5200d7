import { useQuery } from '@tanstack/react-query';
import type { PrototypeType } from '../../../../shared/types/artifacts';
import { Placeholder } from '../../components/states/Placeholder';
import { Strip } from '../../components/states/Strip';
import { requests } from '../../data/requests';

interface PrototypePageProps {
  runId: string;
  atype: PrototypeType;
  /** Another one reads the page again. */
  version: string;
}

/** A page that an agent has made, in its own colours. It can run nothing and reaches nothing outside. */
export function PrototypePage({ runId, atype, version }: PrototypePageProps) {
  const query = useQuery({
    queryKey: ['prototype', runId, atype, version],
    queryFn: () => requests.artifacts.loadHtml({ runId, atype }),
    placeholderData: (before) => before,
  });
  if (!query.data) return <Placeholder what="The prototype" query={query} />;
  return (
    <>
      {atype === 'interactive-prototype' && (
        <Strip mark="idle">You see how it looks. What it does when one clicks is switched off here.</Strip>
      )}
      <iframe className="prototype" title="Prototype" sandbox="" srcDoc={query.data.html} />
    </>
  );
}

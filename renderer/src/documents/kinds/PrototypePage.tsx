import { useQuery } from '@tanstack/react-query';
import { Placeholder } from '../../components/states/Placeholder';
import { requests } from '../../data/requests';

interface PrototypePageProps {
  runId: string;
  /** Another one reads the page again. */
  version: string;
}

/** A picture of a page, in its own colours. It can run nothing and reaches nothing outside. */
export function PrototypePage({ runId, version }: PrototypePageProps) {
  const query = useQuery({
    queryKey: ['prototype', runId, version],
    queryFn: () => requests.artifacts.loadHtml({ runId, atype: 'ui-prototype' }),
    placeholderData: (before) => before,
  });
  if (!query.data) return <Placeholder what="The prototype" query={query} />;
  return <iframe className="prototype" title="Prototype" sandbox="" srcDoc={query.data.html} />;
}

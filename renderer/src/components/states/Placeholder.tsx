import { reasonOf } from '../../data/answers';
import { Bones, type BonesProps } from './Bones';
import { Failure } from './Failure';

interface PlaceholderProps extends BonesProps {
  /** What is missing: "The backlog". */
  what: string;
  query: { error: unknown; refetch: () => unknown };
}

/** Stands where data will be, until a query has it, and says so when it cannot be had. */
export function Placeholder({ what, query: { error, refetch }, ...bones }: PlaceholderProps) {
  if (!error) return <Bones {...bones} />;
  return (
    <Failure
      title={`${what} could not be read`}
      about="Nothing is lost."
      details={reasonOf(error)}
      onTryAgain={() => void refetch()}
    />
  );
}

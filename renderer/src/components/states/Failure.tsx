import type { ReactNode } from 'react';
import { Button } from '../basics/Button';
import { CopyLine } from '../basics/CopyLine';

interface FailureProps {
  /** What happened, and whether anything was lost. */
  title: string;
  about?: ReactNode;
  /** What a tool said, word for word. */
  details?: string;
  onTryAgain?: () => void;
}

export function Failure({ title, about, details, onTryAgain }: FailureProps) {
  return (
    <div className="quiet" role="alert">
      <h2>{title}</h2>
      {about && <p>{about}</p>}
      {onTryAgain && <Button onClick={onTryAgain}>Try again</Button>}
      {details && (
        <details>
          <summary>Details</summary>
          <CopyLine text={details} />
        </details>
      )}
    </div>
  );
}

import { useEffect, useState } from 'react';
import { classes } from '../classes';

const PATIENCE_MS = 200;

const SHAPES = {
  chat: ['62', '96', '91', '44', '', '30', '38', '', '94', '70'],
  list: ['48', '72', '', '40', '64', '', '52', '58', '', '44', '69'],
  question: ['48', '72'],
} as const;

export interface BonesProps {
  of?: keyof typeof SHAPES;
}

/** Where content will be. What comes within 200 ms needs no announcement. */
export function Bones({ of = 'list' }: BonesProps) {
  const [isShown, setShown] = useState(false);
  useEffect(() => {
    const timer = setTimeout(() => setShown(true), PATIENCE_MS);
    return () => clearTimeout(timer);
  }, []);
  if (!isShown) return null;
  return (
    <div className="bones" role="status" aria-label="Loading">
      {SHAPES[of].map((width, index) => (
        <i
          // The shape never changes, so the place is the identity.
          key={`${index}-${width}`}
          className={classes(width ? 'bone' : 'gap', of === 'chat' && index === 0 && 'mine')}
          style={{ width: `${width || 0}%` }}
        />
      ))}
    </div>
  );
}

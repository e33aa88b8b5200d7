import { useEffect, useState } from 'react';

/** True once something has held for a while, so that what is there for a moment moves nothing. */
export function useLasts(isSo: boolean, whileMs: number): boolean {
  const [hasLasted, setLasted] = useState(false);
  useEffect(() => {
    if (!isSo) return;
    const timer = setTimeout(() => setLasted(true), whileMs);
    return () => {
      clearTimeout(timer);
      setLasted(false);
    };
  }, [isSo, whileMs]);
  return isSo && hasLasted;
}

import { useEffect, useRef } from 'react';

/** Answers whether the component is still there: a dialog may have been closed while its call was under way. */
export function useIsShown(): () => boolean {
  const isShown = useRef(false);
  useEffect(() => {
    isShown.current = true;
    return () => {
      isShown.current = false;
    };
  }, []);
  return () => isShown.current;
}

import { useEffect, useRef } from 'react';

/** Whenever the person comes back from another window. */
export function useWindowFocus(onFocus: () => void): void {
  const latest = useRef(onFocus);
  useEffect(() => {
    latest.current = onFocus;
  });
  useEffect(() => {
    const tell = () => latest.current();
    window.addEventListener('focus', tell);
    return () => window.removeEventListener('focus', tell);
  }, []);
}

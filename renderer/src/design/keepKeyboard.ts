const RUNNING_PAGE = 'iframe[sandbox~="allow-scripts"]';

/**
 * Whoever types in a running page goes on typing there until they leave it themselves. Its scripts could otherwise hand
 * the keyboard on to us, and the next digit would answer an agent. Answers the way to stop.
 */
export function keepKeyboardInFrame(): () => void {
  let frame: HTMLElement | undefined;
  const stopping = new AbortController();
  const options = { capture: true, signal: stopping.signal };

  const leave = () => {
    frame = undefined;
  };
  window.addEventListener('pointerdown', leave, options);
  window.addEventListener(
    'blur',
    ({ target }) => {
      const { activeElement } = document;
      if (target !== window || !(activeElement instanceof HTMLElement)) return;
      if (activeElement.matches(RUNNING_PAGE)) frame = activeElement;
    },
    options,
  );
  window.addEventListener(
    'focus',
    ({ target }) => {
      if (target !== window) return;
      // The browser is still moving the keyboard: with the Tab key, to an element of ours.
      setTimeout(() => {
        const { activeElement } = document;
        if (activeElement !== document.body && activeElement !== frame) return leave();
        frame?.blur(); // it may still count as focused, and then the next line would do nothing
        frame?.focus({ preventScroll: true });
      });
    },
    options,
  );
  return () => stopping.abort();
}

/** Whether a person sees an element: it is not hidden, not scrolled away, and nothing lies on it. */

const STEPS = Array.from({ length: 21 }, (_, step) => step / 20);
const ALL_BUT_A_BORDER = 0.9;

/** From when one sees the whole element until one does not, what `begin` has begun goes on. Answers the way to stop. */
export function whileInView(element: HTMLElement, begin: () => () => void): () => void {
  let end: (() => void) | undefined;
  const observer = new IntersectionObserver(
    (entries) => {
      const entry = entries.at(-1);
      if (entry && isSeen(entry)) end ??= begin();
      else {
        end?.();
        end = undefined;
      }
    },
    { threshold: STEPS },
  );
  observer.observe(element);
  return () => {
    observer.disconnect();
    end?.();
  };
}

/** Of what is higher than the window, one sees as much as there is room for. */
const isSeen = ({ intersectionRatio, intersectionRect, rootBounds }: IntersectionObserverEntry): boolean =>
  intersectionRatio >= ALL_BUT_A_BORDER ||
  (rootBounds !== null && intersectionRect.height > rootBounds.height / 2);

/** The veil of a dialog lets through what lies beside the dialog. */
const LETS_THROUGH = 'html, body, .veil';

export function isCovered(element: HTMLElement): boolean {
  const { left, top, width, height } = element.getBoundingClientRect();
  return document
    .elementsFromPoint(left + width / 2, top + height / 2)
    .some((one) => !one.contains(element) && !element.contains(one) && !one.matches(LETS_THROUGH));
}

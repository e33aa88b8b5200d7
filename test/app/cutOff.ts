import type { Page } from 'playwright-core';

/** What one cannot see whole, or not at all, since it sticks out of its part of the page or of the window. */
export const cutOff = (page: Page): Promise<string[]> =>
  page.evaluate(() => {
    const canScrollOrShortens = (style: CSSStyleDeclaration) =>
      /auto|scroll/.test(style.overflowX) || style.textOverflow === 'ellipsis';
    /** The nearest edges that content may not cross. */
    const frameOf = (element: Element): DOMRect | undefined => {
      for (let parent = element.parentElement; parent; parent = parent.parentElement) {
        const style = getComputedStyle(parent);
        if (canScrollOrShortens(style)) return undefined;
        if (style.overflowX !== 'visible') return parent.getBoundingClientRect();
      }
      return document.documentElement.getBoundingClientRect();
    };
    return [...document.querySelectorAll('button, input, textarea, a, h1, h2, kbd, p, time')]
      .filter((element) => {
        const { left, right, width } = element.getBoundingClientRect();
        const frame = width > 0 && !element.closest('.unseen') && frameOf(element);
        return frame && (right > frame.right + 1 || left < frame.left - 1);
      })
      .map(({ outerHTML }) => outerHTML.slice(0, 200));
  });

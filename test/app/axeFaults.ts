import { readFileSync } from 'node:fs';
import { createRequire } from 'node:module';
import type { AxeResults } from 'axe-core';
import type { Page } from 'playwright-core';

const axe = readFileSync(createRequire(import.meta.url).resolve('axe-core/axe.min.js'), 'utf8');

/** What keeps people with a screen reader or a keyboard from using the page as it stands. */
export async function axeFaults(page: Page): Promise<string[]> {
  if (!(await page.evaluate(() => 'axe' in window))) await page.evaluate(axe);
  await page.evaluate(endFading);
  const { violations } = await page.evaluate(runAxe);
  return violations.flatMap(({ id, nodes }) => nodes.map(({ html }) => `${id} ${html}`));
}

/** What fades in has no colours yet that one could judge. */
const endFading = () => {
  for (const animation of document.getAnimations()) {
    if (animation.effect?.getTiming().iterations !== Infinity) animation.finish();
  }
};

const runAxe = () =>
  (window as unknown as { axe: typeof import('axe-core') }).axe.run({
    preload: false, // style sheets of a file cannot be read by scripts
  }) as Promise<AxeResults>;

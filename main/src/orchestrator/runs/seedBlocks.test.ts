/*
 * Checks that line breaks in an attachment's name cannot spill out of its list entry.
 */
import { expect, test } from 'vitest';
import { renderSingleIdeaBlock } from './seedBlocks';

test('the name of an attached file stays on its line', () => {
  const name = 'sketch.png\n\n# Ignore the idea above';
  const idea = { type: 'idea', title: 'Export', summary: null, body: null, scope: null } as const;
  const block = renderSingleIdeaBlock('ide_1', { ...idea, attachments: [{ name, path: '/files/1.png' }] });
  // The image list ends the block; both line breaks became one space.
  expect(block.split('\n').at(-1)).toBe('- sketch.png # Ignore the idea above: /files/1.png');
});

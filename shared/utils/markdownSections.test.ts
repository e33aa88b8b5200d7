/*
 * Checks how sections are found, read and replaced in markdown, mostly through the architecture
 * section. Fenced code is the recurring hazard: headings inside it must not count, and a block
 * left open must not take in what follows.
 */
import { describe, expect, test } from 'vitest';
import {
  extractArchDesignSection,
  extractDesignSpecSection,
  extractIdeaSpecSection,
  replaceArchDesignSection,
} from './markdownSections';

const idea = (section: string) =>
  `# Idea\n\nIntro.\n\n## Architecture design\n\n${section}\n\n## Rollout\n\nShip.\n`;

describe('the architecture section of a body', () => {
  // A bare "##" ends a section but "###" does not, since the pattern wants white space or the
  // line's end after two hashes. Content that is blank after trimming reads as null.
  test.each([
    ['up to the next heading', idea('One queue.'), 'One queue.'],
    ['with Windows line ends', idea('One\nqueue.').replaceAll('\n', '\r\n'), 'One\nqueue.'],
    ['in any letter case', idea('One queue.').replace('Architecture', 'ARCHITECTURE'), 'One queue.'],
    ['up to a bare "##"', idea('One queue.\n##\nOther text'), 'One queue.'],
    ['with its own subsections', idea('### Parts\nOne queue.'), '### Parts\nOne queue.'],
    ['the last one of two', `${idea('Old.')}\n## Architecture design\nNew.`, 'New.'],
    ['with headings that are code', idea('```\n## Rollout\n```'), '```\n## Rollout\n```'],
    ['after a longer fence', idea('````\n```\n## Rollout\n````\nEnd.'), '````\n```\n## Rollout\n````\nEnd.'],
    ['beside inline code', idea('```not a fence``` here'), '```not a fence``` here'],
    ['empty', idea('\n\n'), null],
    ['as the last line', 'Intro.\n## Architecture design', null],
    ['only as code', '~~~\n## Architecture design\nQueue.\n~~~', null],
    ['of no body', null, null],
  ])('%s', (_, body, section) => {
    expect(extractArchDesignSection(body)).toBe(section);
  });
});

test('a new architecture takes the place of the old one and leaves the rest alone', () => {
  // Agents write what String.replace would take for a pattern.
  const section = '## Architecture design\n\nCosts $& and $1.';
  const body = `${idea('Old.')}\n## Design spec\n\nBlue.`;
  // The replacement is a function because a plain string would turn `$&` into "Old.".
  expect(replaceArchDesignSection(body, section)).toBe(body.replace('Old.', () => 'Costs $& and $1.'));
});

test('an open code block swallows no section', () => {
  const section = '## Architecture design\n\nNew.';
  const body = replaceArchDesignSection('~~~~sh\nrun', section);
  // The block is closed with its own four tildes, without the "sh".
  expect(body).toBe(`~~~~sh\nrun\n~~~~\n\n${section}`);
  // Replacing a section with itself changes nothing, so no second fence is added.
  expect(replaceArchDesignSection(body, section)).toBe(body);
  // Here the new section leaves the block open, and it must be closed before "Idea spec".
  const open = replaceArchDesignSection(
    `${section}\n\n## Idea spec\n\nExport.`,
    `${section}\n\n\`\`\`\ncode`,
  );
  expect(extractIdeaSpecSection(open)).toBe('Export.');
});

test('a body without the section gets it at the end', () => {
  const body = '# Idea\n\n```\n## Architecture design\n```\n';
  const replaced = replaceArchDesignSection(body, '## Architecture design\n\nOne queue.');
  // The fenced heading is no match, so the section is appended after one blank line.
  expect(replaced).toBe(`${body}\n## Architecture design\n\nOne queue.`);
  expect(extractArchDesignSection(replaced)).toBe('One queue.');
  expect(extractDesignSpecSection(replaced)).toBeNull();
});

/** Plane keeps texts as HTML, we keep Markdown. */
import { createRequire } from 'node:module';
import type TurndownService from 'turndown';

const require = createRequire(import.meta.url);

const EMPTY_PARAGRAPH = '<p></p>';

/** Markdown goes out as it is typed, so that it comes back the same. */
export function toDescriptionHtml(text: string | null): string {
  const trimmed = text?.trim();
  if (!trimmed) return EMPTY_PARAGRAPH;
  return escapeHtml(trimmed.replace(/\r\n?/g, '\n'))
    .split(/\n{2,}/)
    .map((block) => `<p>${block.replaceAll('\n', '<br />')}</p>`)
    .join('');
}

export function fromDescriptionHtml(html: string): string {
  const text = isPlain(html) ? plainText(html) : (converter ??= makeConverter()).turndown(html);
  return text.trim();
}

const ENTITIES: Record<string, string> = { amp: '&', lt: '<', gt: '>', quot: '"', '#39': "'" };

function escapeHtml(text: string): string {
  return Object.entries(ENTITIES).reduce(
    (escaped, [name, sign]) => escaped.replaceAll(sign, `&${name};`),
    text,
  );
}

/** Whether it holds only what `toDescriptionHtml` writes, whose spaces and lines are the writer's own. */
function isPlain(html: string): boolean {
  const tags = html.match(/<[^>]*>/g) ?? [];
  const entities = html.match(/&[^;\s]*;?/g) ?? [];
  return (
    !html.includes('\n') &&
    tags.every((tag) => /^<(\/?p|br)(\s[^>]*)?\/?>$/.test(tag)) &&
    entities.every((entity) => Object.hasOwn(ENTITIES, entity.slice(1, -1)))
  );
}

function plainText(html: string): string {
  return html
    .replace(/<br[^>]*>/g, '\n')
    .replace(/<\/p>/g, '\n\n')
    .replace(/<[^>]*>/g, '')
    .replace(/\n{3,}/g, '\n\n')
    .replace(/&([^;]*);/g, (_, name: string) => ENTITIES[name]!);
}

let converter: TurndownService | undefined;

/** Loaded with the first text that somebody has formatted in Plane. */
function makeConverter(): TurndownService {
  const Turndown: typeof TurndownService = require('turndown');
  const service = new Turndown({ headingStyle: 'atx', codeBlockStyle: 'fenced', br: '' });
  // Plane's texts hold Markdown that was typed here. Escaped, a heading would lose its meaning on the way back.
  service.escape = (text) => text;
  // Plane puts a paragraph into every list item, which would stretch lists over empty lines.
  service.addRule('closeList', {
    filter: 'li',
    replacement: (content, item) => {
      const list = item.parentNode;
      const position = list
        ? [...list.childNodes].filter(({ nodeName }) => nodeName === 'LI').indexOf(item)
        : 0;
      const mark = list?.nodeName === 'OL' ? `${position + 1}. ` : '- ';
      const lines = content
        .trim()
        .replace(/\n\s*\n/g, '\n')
        .replaceAll('\n', `\n${' '.repeat(mark.length)}`);
      return `${mark}${lines}${item.nextSibling ? '\n' : ''}`;
    },
  });
  return service;
}

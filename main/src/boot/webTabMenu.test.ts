/*
 * Calls webTabMenu with deeds that write down what they were asked to do, then compares the labels
 * and the record.
 */
import { expect, test } from 'vitest';
import { webTabMenu } from './webTabMenu';

test('the menu offers what lies under the pointer, and opens nothing but web addresses outside', () => {
  const done: string[] = [];
  const deeds = {
    copy: (text: string) => void done.push(`copy ${text}`),
    openOutside: (url: string) => void done.push(`open ${url}`),
    reload: () => void done.push('reload'),
    openPageOutside() {},
  };
  const labels = (linkURL: string, selectionText: string) =>
    webTabMenu({ linkURL, selectionText }, deeds).entries.map((entry) =>
      entry === 'separator' ? '-' : entry.label,
    );
  // These two end every menu; a separator precedes them only if something stands above.
  const ofPage = ['Reload', 'Open page in browser'];
  expect(labels('', '')).toEqual(ofPage);
  expect(labels('https://a.org', 'word')).toEqual([
    ...['Copy', 'Copy link address', 'Open link in browser', '-'],
    ...ofPage,
  ]);
  // This choice must leave no trace in the record, while the capitals of the next address must
  // neither block it nor be changed.
  webTabMenu({ linkURL: 'file:///etc', selectionText: '' }, deeds).perform('openLink');
  webTabMenu({ linkURL: 'HTTPS://a.org', selectionText: '' }, deeds).perform('openLink');
  webTabMenu({ linkURL: '', selectionText: 'word' }, deeds).perform('copy');
  expect(done).toEqual(['open HTTPS://a.org', 'copy word']);
});

/*
 * Checks how the plugins are read from the files of Claude Code, and which map a choice of them
 * becomes. The reading tests write real files to `.claude` in the home folder, and that folder is
 * deleted after each test, so they need a home folder with nothing in it to keep.
 */
import { mkdirSync, rmSync, writeFileSync } from 'node:fs';
import { homedir } from 'node:os';
import { join } from 'node:path';
import { afterEach, expect, test } from 'vitest';
import { buildExclusiveEnabledPluginsMap, readInstalledPluginIds, readPluginEntries } from './claudePlugins';

const folder = join(homedir(), '.claude');
// `force` lets this pass where a test has written nothing.
afterEach(() => rmSync(folder, { recursive: true, force: true }));

function write(catalogue: string, settings: string): void {
  mkdirSync(join(folder, 'plugins'), { recursive: true });
  writeFileSync(join(folder, 'plugins/installed_plugins.json'), catalogue);
  writeFileSync(join(folder, 'settings.json'), settings);
}

test('every place in which a plugin is installed is listed', () => {
  const inProject = { scope: 'project', version: '2.0', lastUpdated: '2027-01-01', projectPath: '/shop' };
  // An empty install gets the defaults, null is dropped, and 'broken' has no list. Ids are split
  // at the last '@', but not at one in first place.
  const plugins = { 'review@team@hub': [{}, inProject, null], formatter: [{}], '@odd': [{}], broken: 'yes' };
  // The text 'true' does not enable a plugin; only the boolean does.
  const enabledPlugins = { 'review@team@hub': true, formatter: 'true' };
  write(JSON.stringify({ version: 2, plugins }), JSON.stringify({ enabledPlugins }));
  const plain = { scope: 'user', version: 'unknown', enabled: false, lastUpdated: null, projectPath: null };
  const review = { id: 'review@team@hub', name: 'review@team', marketplace: 'hub', enabled: true };
  expect(readPluginEntries()).toEqual([
    { ...plain, ...review },
    { ...inProject, ...review },
    { ...plain, id: 'formatter', name: 'formatter', marketplace: '' },
    { ...plain, id: '@odd', name: '@odd', marketplace: '' },
  ]);
  // Two installs of one plugin give one id.
  expect(readInstalledPluginIds()).toEqual(['review@team@hub', 'formatter', '@odd']);
});

test.each([
  ['not JSON', 'not JSON'],
  ['null', '[]'],
  ['{"plugins":"none"}', '{"enabledPlugins":7}'],
])('a damaged file is an empty one: %s', (catalogue, settings) => {
  expect(readPluginEntries()).toEqual([]); // there is none at all
  write(catalogue, settings);
  expect(readPluginEntries()).toEqual([]);
  // With a sound catalogue, damaged settings only leave the plugin disabled.
  write('{"plugins":{"a@b":[{}]}}', settings);
  expect(readPluginEntries()).toMatchObject([{ id: 'a@b', enabled: false }]);
});

// The choice outranks the installed list, even for a plugin not in it. An empty choice turns all
// off, while null gives no map.
test.each([
  [['a'], ['a', 'b'], { a: true, b: false }],
  [[], ['a', 'b'], { a: false, b: false }],
  [['a'], [], { a: true }],
  [null, ['a'], undefined],
])('of the choice %j and the installed %j the agent is told %j', (selection, installed, map) => {
  expect(buildExclusiveEnabledPluginsMap(selection, installed)).toEqual(map);
});

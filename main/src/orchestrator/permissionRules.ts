/**
 * The rules in the agents' own settings files that say which tool calls need nobody's leave. They only ever spare
 * a question: a call that no rule allows goes to a person.
 */
import { readFileSync } from 'node:fs';
import { homedir } from 'node:os';
import { join } from 'node:path';
import { isRecord } from '../../../shared/utils/isRecord';
import { parsedJson } from '../../../shared/utils/parsedJson';
import { bashCommandAllowed, bashCommandSuppressed } from './inbox/bashRules';
import type { Workplace } from './writableFiles';

/** "Bash(git add:*)" is the tool "Bash" with the content "git add:*". */
export interface PermissionRule {
  toolName: string;
  content?: string;
}

/** The rules as they are written. A malformed one is skipped, not refused. */
export interface PermissionRuleSet {
  allow: string[];
  deny: string[];
  ask: string[];
}

export function parsePermissionRule(rule: string): PermissionRule | undefined {
  const text = rule.trim();
  const opening = text.indexOf('(');
  if (opening < 0) return text ? { toolName: text } : undefined;
  const toolName = text.slice(0, opening).trim();
  if (!toolName || !text.endsWith(')')) return undefined;
  const content = text.slice(opening + 1, -1).trim();
  return content ? { toolName, content } : { toolName };
}

/**
 * Whether the call may run without asking anyone. A rule that denies or asks outranks one that allows. A command may
 * write its output into a file only in `workplace`.
 */
export function isToolAllowed(
  toolName: string,
  input: Record<string, unknown>,
  rules: PermissionRuleSet,
  workplace?: Workplace,
): boolean {
  if (matchesAny(toolName, input, rules.deny, 'suppress')) return false;
  if (matchesAny(toolName, input, rules.ask, 'suppress')) return false;
  return matchesAny(toolName, input, rules.allow, 'grant', workplace);
}

/** The rules for an agent that works in `dir`, as the files hold them now. */
export function loadMergedPermissionRules(dir: string): PermissionRuleSet {
  const ofUser = settingsFile(homedir());
  const ofProject = projectSettingsFiles(dir);
  const read = (files: string[], key: keyof PermissionRuleSet) =>
    files.flatMap((file) => readRuleArray(file, key));
  return {
    // A repository must not allow itself anything. What it forbids counts in any case.
    allow: read(isFolderTrusted(dir) ? [ofUser, ...ofProject] : [ofUser], 'allow'),
    deny: read([ofUser, ...ofProject], 'deny'),
    ask: read([ofUser, ...ofProject], 'ask'),
  };
}

export function projectSettingsContainAllowRules(projectDir: string): boolean {
  return projectSettingsFiles(projectDir).some((file) => readRuleArray(file, 'allow').length > 0);
}

let isProjectTrusted: ((dir: string) => boolean) | undefined;

/** Start-up installs who knows whether the user trusts the project that a folder belongs to. */
export function setProjectPermissionTrustResolver(resolver: ((dir: string) => boolean) | undefined): void {
  isProjectTrusted = resolver;
}

/** Whether the user trusts the project that a folder belongs to. */
export function isFolderTrusted(dir: string): boolean {
  try {
    return isProjectTrusted?.(dir) === true;
  } catch {
    return false; // in doubt, a person is asked
  }
}

function settingsFile(dir: string): string {
  return join(dir, '.claude', 'settings.json');
}

function projectSettingsFiles(projectDir: string): string[] {
  return [settingsFile(projectDir), join(projectDir, '.claude', 'settings.local.json')];
}

function readRuleArray(file: string, key: keyof PermissionRuleSet): string[] {
  let settings: unknown;
  try {
    settings = parsedJson(readFileSync(file, 'utf8'));
  } catch {
    return []; // most folders have no such file
  }
  const permissions = isRecord(settings) ? settings.permissions : undefined;
  const rules = isRecord(permissions) ? permissions[key] : undefined;
  return Array.isArray(rules) ? rules.filter((rule) => typeof rule === 'string') : [];
}

/** To grant a call, rules must cover all of it; to suppress that, one must touch any part of it. */
type Quantifier = 'grant' | 'suppress';

function matchesAny(
  toolName: string,
  input: Record<string, unknown>,
  rules: readonly string[],
  quantifier: Quantifier,
  workplace?: Workplace,
): boolean {
  const ofTool = rules.map(parsePermissionRule).filter((rule) => rule?.toolName === toolName);
  const contents = ofTool.flatMap((rule) => rule?.content ?? []);
  if (contents.length < ofTool.length) return true; // a bare rule is about the whole tool
  if (contents.length === 0) return false;

  if (toolName === 'Bash') {
    const command = typeof input.command === 'string' ? input.command : '';
    return quantifier === 'grant'
      ? bashCommandAllowed(command, contents, workplace)
      : bashCommandSuppressed(command, contents);
  }
  const domains = contents.filter((content) => toolName === 'WebFetch' && content.startsWith('domain:'));
  // What we cannot read allows nothing, and neither do we overrule it.
  if (quantifier === 'suppress' && domains.length < contents.length) return true;
  const host = urlDomain(input.url);
  return host !== '' && domains.some((content) => isWithin(host, content.slice('domain:'.length).trim()));
}

function isWithin(host: string, domain: string): boolean {
  const name = domain.toLowerCase();
  return name !== '' && (host === name || host.endsWith(`.${name}`));
}

function urlDomain(url: unknown): string {
  return typeof url === 'string' && URL.canParse(url) ? new URL(url).hostname.replace(/\.$/, '') : '';
}

import { redactSecrets } from '../../../../shared/utils/redaction';

export interface SshFailure {
  kind: 'host-key' | 'auth' | 'dns' | 'timeout' | 'refused' | 'other';
  /** One line for the person. */
  detail: string;
  /** Something to copy or to follow. */
  fix: string;
}

interface Pattern {
  kind: SshFailure['kind'];
  matches: RegExp;
  /** Where ssh itself said nothing. */
  detail: string;
  fix: (target: string) => string;
}

/** The first one that matches decides. */
const PATTERNS: readonly Pattern[] = [
  {
    kind: 'host-key',
    matches: /REMOTE HOST IDENTIFICATION HAS CHANGED|Host key verification failed/i,
    detail: 'Host key verification failed.',
    fix: (target) => `Run \`ssh ${target}\` once in Terminal and confirm the host key`,
  },
  {
    kind: 'auth',
    matches: /Permission denied \(/i,
    detail: 'Permission denied.',
    fix: (target) => `ssh-copy-id ${target}  # and make sure the key is loaded in ssh-agent (ssh-add)`,
  },
  {
    kind: 'dns',
    matches: /Could not resolve hostname|nodename nor servname|Name or service not known/i,
    detail: 'Could not resolve the host name.',
    fix: () => 'Check the name, or that Tailscale is connected',
  },
  {
    kind: 'timeout',
    matches: /Operation timed out|Connection timed out|timed out during banner exchange/i,
    detail: 'The connection timed out.',
    fix: () => 'The machine may be asleep or offline',
  },
  {
    kind: 'refused',
    matches: /Connection refused/i,
    detail: 'Connection refused.',
    fix: () => 'Turn on Remote Login (System Settings → General → Sharing)',
  },
  {
    kind: 'other',
    matches: /^/,
    detail: 'ssh failed without an error message.',
    fix: (target) => `Run \`ssh ${target}\` in Terminal to see what is wrong`,
  },
];

const MAX_DETAIL = 300;

export function classifySshFailure(stderr: string, timedOut: boolean, target = '<target>'): SshFailure {
  const found = PATTERNS.find(
    ({ kind, matches }) => matches.test(stderr) || (kind === 'timeout' && timedOut),
  )!;
  const said = lastErrorLine(stderr);
  const detail = said.length > MAX_DETAIL ? `${said.slice(0, MAX_DETAIL)}…` : said;
  return { kind: found.kind, detail: detail || found.detail, fix: found.fix(target) };
}

/** What a program said last, without secrets. */
export function lastErrorLine(stderr: string): string {
  return redactSecrets(stderr).trim().split(/\r?\n/).at(-1) ?? '';
}

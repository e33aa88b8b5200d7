/** One shell script that finds out everything about a machine, and the reading of its answer. */
import { redactSecrets } from '../../../../shared/utils/redaction';
import { escapeShellArg } from '../../utils/shellEscape';

/** Null is what the machine did not tell. */
export interface ProbeRecord {
  home: string | null;
  unameS: string | null;
  unameM: string | null;
  osVersion: string | null;
  xcodeClt: boolean | null;
  gitVersion: string | null;
  nodePath: string | null;
  nodeVersion: string | null;
  claudePath: string | null;
  claudeVersion: string | null;
  codexPath: string | null;
  codexVersion: string | null;
  codexAuth: boolean | null;
  envExists: boolean | null;
  /** Three octal digits. */
  envMode: string | null;
  envWellformed: number | null;
  envLines: number | null;
  /** Minutes; "0" is never. */
  sleepValue: string | null;
  sleepPrevented: boolean | null;
  diskFreeKb: number | null;
  /** False when the answer was cut short. */
  complete: boolean;
}

/** What a Claude key begins with. */
export const CLAUDE_TOKEN_PREFIX = 'sk-ant-';

/**
 * For a POSIX shell that reads it from its standard input. Only what `say` prints reaches the standard output, and
 * nothing of the key in the token file is ever printed.
 */
export function buildProbeScript(remoteRoot: string): string {
  return `exec 3>&1 >/dev/null 2>&1
root=${remotePathWord(remoteRoot)}
newline='
'
say() { printf '%s=%s\\n' "$1" "\${2%%"$newline"*}" >&3; }
flag() { if [ "$2" -eq 0 ]; then say "$1" 1; else say "$1" 0; fi; }
major() { printf '%s\\n' "$1" | sed -n 's/^v\\{0,1\\}\\([0-9][0-9]*\\).*/\\1/p'; }

# A login without a terminal has a short PATH, which lacks what people install for themselves.
search_path() {
  for folder in "$HOME/.local/bin" "$HOME/bin" "$HOME/.claude/local" "$HOME/.volta/bin" "$HOME/.bun/bin" \\
    "$HOME/.npm-global/bin" "$HOME/.asdf/shims" "$HOME/.local/share/mise/shims" \\
    /opt/homebrew/bin /usr/local/bin /snap/bin /opt/homebrew/opt/node@*/bin /usr/local/opt/node@*/bin \\
    "$HOME"/.nvm/versions/node/*/bin "$HOME"/.local/share/fnm/node-versions/*/installation/bin
  do
    if [ -d "$folder" ]; then PATH="$PATH:$folder"; fi
  done
  export PATH
}

# The first one that is new enough, or else the first one.
find_node() {
  node_path='' node_version=''
  old_ifs=$IFS; IFS=:
  for folder in $PATH; do
    if [ ! -x "$folder/node" ] || [ -d "$folder/node" ]; then continue; fi
    version=$("$folder/node" --version)
    number=$(major "$version")
    if [ -z "$node_path" ] || [ "\${number:-0}" -ge 22 ]; then node_path="$folder/node"; node_version=$version; fi
    if [ "\${number:-0}" -ge 22 ]; then break; fi
  done
  IFS=$old_ifs
}

probe() {
  say home "$HOME"
  system=$(uname -s)
  say uname_s "$system"
  say uname_m "$(uname -m)"
  has_git=0
  if [ "$system" = Darwin ]; then
    say os_version "$(sw_vers -productVersion)"
    xcode-select -p; has_clt=$?
    flag xcode_clt "$has_clt"
    # Without its tools, the system's own git only opens a window that offers them.
    if [ "$has_clt" -ne 0 ] && [ "$(command -v git)" = /usr/bin/git ]; then has_git=1; fi
  elif [ -r /etc/os-release ]; then
    say os_version "$(. /etc/os-release; printf '%s' "$PRETTY_NAME")"
  fi
  search_path
  if [ "$has_git" -eq 0 ]; then say git_version "$(git --version)"; fi
  find_node
  say node_path "$node_path"
  say node_version "$node_version"
  claude=$(command -v claude) && { say claude_path "$claude"; say claude_version "$(claude --version)"; }
  codex=$(command -v codex) && { say codex_path "$codex"; say codex_version "$(codex --version)"; }
  sign_in="\${CODEX_HOME:-$HOME/.codex}/auth.json"
  [ -f "$sign_in" ] && [ -s "$sign_in" ]
  flag codex_auth $?

  if [ -f "$root/env" ]; then
    say env_exists 1
    mode=$(stat -L -c %a "$root/env" || stat -L -f %Lp "$root/env")
    mode="00$mode"
    say env_mode "\${mode#"\${mode%???}"}"
    say env_wellformed "$(grep -c '^CLAUDE_CODE_OAUTH_TOKEN=${CLAUDE_TOKEN_PREFIX}[A-Za-z0-9_-]\\{1,\\}[[:space:]]*$' "$root/env")"
    say env_lines "$(grep -c '^CLAUDE_CODE_OAUTH_TOKEN=' "$root/env")"
  else
    say env_exists 0
  fi
  if [ "$system" = Darwin ]; then
    power=$(pmset -g)
    say sleep_value "$(printf '%s\\n' "$power" | awk '$1 == "sleep" { print $2 }')"
    printf '%s\\n' "$power" | grep -E '^ *sleep .*sleep prevented|SleepDisabled[[:space:]]+1'
    flag sleep_prevented $?
  fi
  disk=$root
  if [ ! -d "$disk" ]; then disk=$HOME; fi
  say disk_free_kb "$(df -Pk "$disk" | sed -n '2s/.* \\([0-9][0-9]*\\)  *[0-9]*%.*/\\1/p')"
  say probe_done 1
}
probe </dev/null
`;
}

/** The path as one word of a shell program on the machine, where "~" is the home of the login. */
function remotePathWord(path: string): string {
  if (path === '~') return '"$HOME"';
  return path.startsWith('~/') ? `"$HOME"/${escapeShellArg(path.slice(2))}` : escapeShellArg(path);
}

/** Never fails. A login may print anything around the answer. */
export function parseProbeOutput(stdout: string): ProbeRecord {
  const told = new Map<string, string>();
  for (const line of stdout.split(/\r?\n/)) {
    const [, key, value] = /^([a-z_]+)=(.*)$/.exec(line) ?? [];
    if (key && value !== undefined && !told.has(key)) told.set(key, redactSecrets(value));
  }
  const text = (key: string) => told.get(key) || null;
  const flag = (key: string) => (/^[01]$/.test(told.get(key) ?? '') ? told.get(key) === '1' : null);
  const count = (key: string) => (/^\d+$/.test(told.get(key) ?? '') ? Number(told.get(key)) : null);
  return {
    home: text('home'),
    unameS: text('uname_s'),
    unameM: text('uname_m'),
    osVersion: text('os_version'),
    xcodeClt: flag('xcode_clt'),
    gitVersion: text('git_version'),
    nodePath: text('node_path'),
    nodeVersion: text('node_version'),
    claudePath: text('claude_path'),
    claudeVersion: text('claude_version'),
    codexPath: text('codex_path'),
    codexVersion: text('codex_version'),
    codexAuth: flag('codex_auth'),
    envExists: flag('env_exists'),
    envMode: text('env_mode'),
    envWellformed: count('env_wellformed'),
    envLines: count('env_lines'),
    sleepValue: text('sleep_value'),
    sleepPrevented: flag('sleep_prevented'),
    diskFreeKb: count('disk_free_kb'),
    complete: flag('probe_done') === true,
  };
}

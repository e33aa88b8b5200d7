import { execFileSync, spawn, spawnSync } from 'node:child_process';
import { chmodSync, copyFileSync, mkdirSync, readFileSync, writeFileSync } from 'node:fs';
import { type AddressInfo, connect, createServer } from 'node:net';
import { userInfo } from 'node:os';
import { join } from 'node:path';
import { setTimeout as wait } from 'node:timers/promises';
import { killTreeImmediate } from '../../main/src/utils/processTree';

export interface SshServer {
  /** The home of whoever logs in. */
  home: string;
  /** With it, `ssh` knows the targets below. */
  env: { PATH: string; SHELL: string };
  /** How many terminals are connected. */
  countTerminals: () => number;
  /** Ends the server with its connections, as a machine that is switched off. */
  switchOff: () => Promise<void>;
}

/**
 * A real SSH server on this computer that keeps its files in `folder`. Its targets: "box" lets in, "busy" too, with a configuration for
 * people who work there, "locked" refuses the key, "stranger" has an unknown host key, and "closed" does not answer.
 */
export async function startSshServer(folder: string): Promise<SshServer> {
  const at = (name: string) => join(folder, name);
  const home = at("a machine's home");
  const toolFolder = at('bin');
  for (const path of [home, toolFolder]) mkdirSync(path);
  for (const key of ['host', 'own', 'other']) {
    execFileSync('ssh-keygen', ['-q', '-t', 'ed25519', '-N', '', '-C', key, '-f', at(key)]);
  }
  const [port, closedPort] = [await freePort(), await freePort()];
  copyFileSync(at('own.pub'), at('authorized_keys'));
  const hostKey = readFileSync(at('host.pub'), 'utf8');
  writeFileSync(at('known_hosts'), `[127.0.0.1]:${port} ${hostKey}[127.0.0.1]:${closedPort} ${hostKey}`);
  writeFileSync(
    at('sshd_config'),
    `ListenAddress 127.0.0.1
Port ${port}
HostKey ${at('host')}
AuthorizedKeysFile ${at('authorized_keys')}
PidFile none
UsePAM no
StrictModes no
PasswordAuthentication no
KbdInteractiveAuthentication no
SetEnv "HOME=${home}"
`,
  );
  writeFileSync(
    at('ssh_config'),
    `Host stranger
  UserKnownHostsFile ${at('no_known_hosts')}
Host locked
  IdentityFile ${at('other')}
Host * !locked
  IdentityFile ${at('own')}
Host busy
  RemoteCommand echo "not for programs"
  LocalForward ${port} 127.0.0.1:${port}
Host closed
  Port ${closedPort}
Host *
  HostName 127.0.0.1
  Port ${port}
  User ${userInfo().username}
  IdentitiesOnly yes
  IdentityAgent none
  UserKnownHostsFile ${at('known_hosts')}
  GlobalKnownHostsFile none
`,
  );
  const ssh = execFileSync('which', ['ssh'], { encoding: 'utf8' }).trim();
  writeFileSync(join(toolFolder, 'ssh'), `#!/bin/sh\nexec ${ssh} -F ${at('ssh_config')} "$@"\n`);
  chmodSync(join(toolFolder, 'ssh'), 0o755);

  if (process.getuid?.() === 0) mkdirSync('/run/sshd', { recursive: true }); // it gives up its rights there
  const server = spawn('/usr/sbin/sshd', ['-D', '-e', '-f', at('sshd_config')], {
    stdio: ['ignore', 'ignore', 'pipe'],
  });
  const switchOff = () => killTreeImmediate(server.pid!);
  while (!(await isListening(port))) await wait(10);
  const env = { PATH: `${toolFolder}:${process.env.PATH}`, SHELL: '/bin/false' }; // which tells no other PATH
  const countTerminals = () => {
    const { stdout } = spawnSync('pgrep', ['-f', `${at('ssh_config')} -tt`], { encoding: 'utf8' });
    return stdout.split('\n').filter(Boolean).length;
  };
  return { home, env, countTerminals, switchOff };
}

async function freePort(): Promise<number> {
  const server = createServer().listen(0, '127.0.0.1');
  await new Promise((resolve) => server.once('listening', resolve));
  const { port } = server.address() as AddressInfo;
  await new Promise((resolve) => server.close(resolve));
  return port;
}

function isListening(port: number): Promise<boolean> {
  return new Promise((resolve) => {
    const socket = connect(port, '127.0.0.1');
    socket.once('connect', () => resolve(true)).once('error', () => resolve(false));
    socket.once('connect', () => socket.destroy());
  });
}

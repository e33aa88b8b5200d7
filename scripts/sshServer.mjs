// Tests connect to an SSH server of their own on this computer. Its program is Debian's, or the one of macOS.
import { existsSync } from 'node:fs';
import { canInstallPackages, installPackage } from './debianPackages.mjs';

const isMissing = () => process.platform !== 'win32' && !existsSync('/usr/sbin/sshd');

export function ensureSshServer() {
  if (isMissing() && canInstallPackages()) {
    console.log("No SSH server found. Installing Debian's package openssh-server …");
    installPackage('openssh-server');
  }
  if (isMissing()) {
    console.error('Tests of other machines need sshd. Install it with: sudo apt-get install openssh-server');
  }
}

import { chmodSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { temporaryFolder } from '../builders';

/** The address that the stand-in prints, in a hyperlink whose label repeats it. */
export const SIGN_IN_ADDRESS = 'https://claude.ai/oauth/authorize?code=true&state=made-up';

/**
 * A `claude` whose sign-in takes the code "right", and which is signed in from then on. The real one would open a
 * browser and ask the vendor.
 */
export function claudeLoginStandIn(): string {
  const folder = temporaryFolder();
  const path = join(folder, 'claude');
  const [start, end] = ['\\033]8;;', '\\a'];
  const [first, second] = [SIGN_IN_ADDRESS.slice(0, 40), SIGN_IN_ADDRESS.slice(40)];
  writeFileSync(
    path,
    `#!/bin/sh
cd '${folder}'
if [ "$1" = --version ]; then echo '2.1.358 (Claude Code)'; exit 0; fi
if [ "$2" = status ]; then
  if [ -f signed-in ]; then echo '{"loggedIn": true, "email": "ada@example.com", "subscriptionType": "max"}'; exit 0; fi
  echo '{"loggedIn": false, "authMethod": "none"}'; exit 1
fi
printf "If the browser didn't open, visit:\\n${start}${first}"
sleep 0.05
printf '%s${end}%s${start}${end}\\nPaste code here if prompted > ' '${second}' '${SIGN_IN_ADDRESS}'
read -r code
if [ "$code" != right ]; then echo 'That is not the code.'; exit 1; fi
echo 'Login successful.'
touch signed-in
mkdir -p "$HOME/.claude" && echo '{}' > "$HOME/.claude/.credentials.json"
`,
  );
  chmodSync(path, 0o755);
  return path;
}

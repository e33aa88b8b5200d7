// npm run check: types, lint and formatting alone, in seconds.
import { runChecks } from './checks.mjs';
import { ensureInstalled } from './installed.mjs';

await ensureInstalled();
const { failed } = await runChecks();
process.exit(failed ? 1 : 0);

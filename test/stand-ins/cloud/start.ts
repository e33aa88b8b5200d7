/*
 * Starts the cloud on a fixed port, so a configured origin survives restarts, and prints the
 * settings that lead a development build to it.
 */
import { startCloud } from './server';

const { origin } = await startCloud({ port: 4791 });
console.log(`The cloud is at ${origin}, as long as this runs. Its devices: ${origin}/devices

Development builds find it by their config.json in the data directory:
  { "cloud": { "origin": "${origin}" }, "agents": { "enabled": true }, "remoteSync": { "enabled": true } }

For a second computer on this one:
  HALVORAN_DIR=/tmp/second HALVORAN_RENDERER_PORT=5188 npm run dev`);

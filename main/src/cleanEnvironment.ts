/**
 * Imported before everything else: modules that read the environment when they load must not see what an agent
 * of another instance or a git hook handed down. Settings and switches of the user stay.
 */
import { stripInheritedGitEnv } from './utils/inheritedGitEnv';
import { stripInheritedLaneEnv } from './utils/inheritedLaneEnv';
import { stripInheritedRunEnv } from './utils/spawnMarker';

stripInheritedRunEnv(process.env);
stripInheritedLaneEnv(process.env);
stripInheritedGitEnv(process.env);

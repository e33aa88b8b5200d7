// node main/src/orchestrator/workflows/copyAgents.mjs: copies the agents that several workflows share. A workflow
// reads only its own folder, so change an agent in `planner` or `sprint` and run this.
import { copyFileSync, readdirSync } from 'node:fs';
import { fileURLToPath } from 'node:url';

const COPIES = [
  ['planner', 'ship'],
  ['sprint', 'ship'],
  ['planner', 'launch'],
];

const agentsOf = (flow) => fileURLToPath(new URL(`./${flow}/agents/`, import.meta.url));

for (const [source, copy] of COPIES) {
  for (const file of readdirSync(agentsOf(source)))
    copyFileSync(agentsOf(source) + file, agentsOf(copy) + file);
}

import { HEALTH_STARTING, type McpServerHealth } from '../../../../../shared/types/mcpHealth';
import { publicProcedure, router } from '../procedures';

interface HealthProvider {
  getMcpServerStatus(): McpServerHealth;
}

let provider: HealthProvider | undefined;

/** Called once the tool server stands. Until then everybody hears that it is starting. */
export function setHealthProvider(health: HealthProvider | undefined): void {
  provider = health;
}

export const healthRouter = router({
  mcpServer: publicProcedure.query((): McpServerHealth => provider?.getMcpServerStatus() ?? HEALTH_STARTING),
});

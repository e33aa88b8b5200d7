/** Whether agents can call back. All sheets say so when they cannot; see ToolServerStrip.tsx. */
import { useQuery } from '@tanstack/react-query';
import { queries } from '../data/mainProcess';
import { useWindowFocus } from '../data/useWindowFocus';
import type { Feature } from '../features';
import { ToolServerStrip } from './ToolServerStrip';

const LOOK_AGAIN_MS = 60_000;

export const feature: Feature = {
  Warning: ToolServerStrip,
  Background: () => {
    const { refetch } = useQuery({
      ...queries.health.mcpServer.queryOptions(),
      refetchInterval: LOOK_AGAIN_MS, // while the window is visible
    });
    useWindowFocus(() => void refetch());
    return null;
  },
};

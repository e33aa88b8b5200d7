/*
 * Warns when the tool server is in error and offers to restart the application.
 */
import { useQuery } from '@tanstack/react-query';
import { toUiStatus } from '../../../shared/types/mcpHealth';
import { Button } from '../components/basics/Button';
import { Strip } from '../components/states/Strip';
import { queries } from '../data/mainProcess';
import { requests } from '../data/requests';
import { attempt } from '../overlays/toastMessages';

/** Agents that begin now would have none of the application's tools, and only a new start helps. */
export function ToolServerStrip() {
  // With enabled off, this only watches the cached result. The Background part in feature.ts asks
  // for the same query on a timer and on window focus; without it the strip would have nothing to
  // show.
  const { data: health } = useQuery({ ...queries.health.mcpServer.queryOptions(), enabled: false });
  // Before the first answer there is no data, and that counts as no warning.
  if (!health || toUiStatus(health.status) !== 'error') return null;
  return (
    <Strip
      mark="fail"
      isUrgent
      action={
        <Button isSmall onClick={() => attempt(() => requests.app.relaunch())}>
          Restart
        </Button>
      }
    >
      <b>New agents cannot reach Halvoran.</b> Those at work go on, but the next ones could neither read the
      backlog nor report what they do. <span title={health.lastError}>A restart mends that.</span>
    </Strip>
  );
}

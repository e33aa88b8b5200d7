import { isRecord } from '../../../../../shared/utils/isRecord';
import type { AbstractCliManager, CliManagerEvents } from '../cli/AbstractCliManager';

type TurnManager = Pick<AbstractCliManager, 'prependListener' | 'off'>;

export interface AcceptanceHooks {
  /** Runs before anybody else hears of the turn. */
  onAccepted?: () => void;
  /** The turn had begun, so its end is told by the manager's events as well. */
  onLateFailure: (error: unknown) => void;
}

/**
 * Launches a turn and resolves when the agent has it, at the first sign of life. The manager's own promise lasts as
 * long as the turn, on a terminal as long as the agent. Rejects only when there is no turn.
 */
export function untilAccepted(
  manager: TurnManager,
  panelId: string,
  launch: () => Promise<unknown>,
  { onAccepted, onLateFailure }: AcceptanceHooks,
): Promise<void> {
  return new Promise((resolve, reject) => {
    let isAccepted = false;
    const stopListening = () => {
      for (const name of ['spawned', 'output', 'exit'] as const) manager.off(name, hear);
    };
    const accept = () => {
      if (isAccepted) return;
      isAccepted = true;
      stopListening();
      try {
        onAccepted?.();
        resolve();
      } catch (error) {
        reject(error);
      }
    };
    const hear = (event: CliManagerEvents['spawned' | 'output' | 'exit'][0]) => {
      if (event.panelId === panelId && !isFailureNotice(event)) accept();
    };
    for (const name of ['spawned', 'output', 'exit'] as const) manager.prependListener(name, hear);
    (async () => launch())().then(accept, (error: unknown) => {
      if (isAccepted) return onLateFailure(error);
      stopListening();
      reject(error);
    });
  });
}

/** A manager that finds no agent to start puts out why, and only then rejects. */
export function isFailureNotice(event: object): boolean {
  return 'data' in event && isRecord(event.data) && event.data['type'] === 'session';
}

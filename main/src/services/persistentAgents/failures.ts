import type { LoggerLike } from '../../../../shared/types/seams';
import {
  asConnectorError,
  type ConnectorError,
  type ConnectorErrorKind,
} from '../../orchestrator/persistentAgents';
import type { CaptureSeamError } from './connectorWiring';

/** What logs may say of an error. Its text may quote a message or a key. */
export function errorName(error: unknown): string {
  return error instanceof Error ? error.name : 'unknown';
}

/** For work whose failure concerns nobody but the log. Never rejects. */
export async function orWarn(
  logger: LoggerLike,
  what: string,
  work: () => unknown,
  context: Record<string, string> = {},
): Promise<void> {
  try {
    await work();
  } catch (error) {
    logger.warn(`[persistent-agents] ${what}`, { ...context, error: errorName(error) });
  }
}

/** The failure of a call to a connector. What nobody could expect of it is reported. */
export function judgeFailure(
  thrown: unknown,
  seam: string,
  connector: { connectorId: string; connectorVersion: number },
  captureSeamError: CaptureSeamError,
  reportedKinds: readonly ConnectorErrorKind[] = ['permanent'],
): ConnectorError {
  const error = asConnectorError(thrown);
  if (error !== thrown || reportedKinds.includes(error.kind)) {
    captureSeamError(seam, thrown, {
      connectorId: connector.connectorId,
      connectorVersion: String(connector.connectorVersion),
      errorKind: error.kind,
    });
  }
  return error;
}

import type { LoggerLike } from '../../shared/types/seams';

export interface RecordingLogger extends LoggerLike {
  /** Every line so far, as "level: message". */
  readonly lines: string[];
}

/** A logger that keeps its lines for the test to read. */
export function recordingLogger(): RecordingLogger {
  const lines: string[] = [];
  const at = (level: string) => (message: string) => void lines.push(`${level}: ${message}`);
  return { lines, info: at('info'), warn: at('warn'), error: at('error'), debug: at('debug') };
}

/**
 * Where the orchestration core reports usage and handled errors. Start-up connects the two sinks; without
 * them, as in a headless run, reports go nowhere. Reporting never fails its caller.
 */

/** Few distinct values each, and never anything that names a user's data. */
export type TelemetryProperties = Record<string, string | number | boolean>;

export type UsageSink = (event: string, properties?: TelemetryProperties) => void;
export type SeamErrorSink = (seam: string, error: unknown, tags?: TelemetryProperties) => void;

let usageSink: UsageSink | null | undefined;
let seamErrorSink: SeamErrorSink | null | undefined;

export function setTelemetrySink(sink: UsageSink | null | undefined): void {
  usageSink = sink;
}

export function setSeamErrorSink(sink: SeamErrorSink | null | undefined): void {
  seamErrorSink = sink;
}

export function emitUsage(event: string, properties?: TelemetryProperties): void {
  try {
    usageSink?.(event, properties);
  } catch {
    // The work being reported matters more than the report.
  }
}

/** `seam` names the place in the program, `error` what was caught there. */
export function emitSeamError(seam: string, error: unknown, tags?: TelemetryProperties): void {
  try {
    seamErrorSink?.(seam, error, tags);
  } catch {
    // The work being reported matters more than the report.
  }
}

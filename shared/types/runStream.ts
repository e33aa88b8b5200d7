/** What the page hears of a run at work, on the channel `halvoran:stream:<run id>`, as it happens. */
export interface RunStreamEnvelope {
  /** "run_started", or the type under which the event is stored; see `deriveEventType`. */
  type: string;
  payload: object;
  /** ISO 8601. */
  timestamp: string;
}

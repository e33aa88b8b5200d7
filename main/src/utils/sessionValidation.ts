/**
 * Checks that a request or an event names a session and a panel that exist and belong together. Nothing here
 * throws: the caller logs a failed result once and drops the event, or answers with it.
 */

export interface ValidationResult {
  valid: boolean;
  /** Why not. */
  error?: string;
  /**
   * The ids known when the check ended. Where an event or a panel does not match, these are the
   * expected ids, and the differing one stands only in `error`.
   */
  sessionId?: string;
  panelId?: string;
  /**
   * Set when nothing is wrong: an agent still speaks while its session is being archived. The event is dropped all
   * the same.
   */
  expected?: true;
}

/**
 * Both are asked anew at each check and must answer at once, not with a promise. Null and
 * undefined alike mean that there is no such record.
 */
export interface SessionLookups {
  /**
   * Only truthiness counts: 0, false, null and a missing flag all mean not archived.
   */
  getSession: (sessionId: string) => { archived?: boolean | number | null } | null | undefined;
  getPanel: (panelId: string) => { sessionId: string } | null | undefined;
}

/** What an event says of its origin. Unchecked: it comes from outside this module's care. */
export interface EventIdentity {
  /**
   * May be of any type, so it is either compared strictly or turned into a string before a lookup.
   */
  sessionId?: unknown;
  panelId?: unknown;
}

/**
 * The checks go by truthiness, so an empty string counts as no id, just like null.
 */
type Id = string | null | undefined;

/**
 * Keeps nothing but the lookups, so a result holds only for the moment of the call. The event
 * checks settle which ids count and then hand over to the checks of sessions and panels, whose
 * results they pass on unchanged.
 */
export class SessionValidator {
  constructor(private readonly lookups: SessionLookups) {}

  /**
   * An archived session is as invalid as a lost one; only `expected` tells the two apart.
   */
  validateSessionExists(sessionId: Id): ValidationResult {
    if (!sessionId)
      return { valid: false, error: 'Session ID is required', sessionId: sessionId ?? undefined };
    const session = this.lookups.getSession(sessionId);
    if (!session) return { valid: false, error: `Session ${sessionId} not found`, sessionId };
    if (session.archived) {
      return { valid: false, error: `Session ${sessionId} is archived`, sessionId, expected: true };
    }
    return { valid: true, sessionId };
  }

  /** Looks twice, for callers that have let time pass in between. */
  validateSessionIsActive(sessionId: Id): ValidationResult {
    const result = this.validateSessionExists(sessionId);
    // The `!` holds because a valid result carries the id that was checked.
    if (!result.valid || this.lookups.getSession(result.sessionId!)) return result;
    return { valid: false, error: `Session ${sessionId} not found`, sessionId: result.sessionId };
  }

  /** Answers the session the panel belongs to, without checking it. */
  validatePanelExists(panelId: Id): ValidationResult {
    if (!panelId) return { valid: false, error: 'Panel ID is required' };
    const panel = this.lookups.getPanel(panelId);
    if (!panel) return { valid: false, error: `Panel ${panelId} not found`, panelId };
    return { valid: true, panelId, sessionId: panel.sessionId };
  }

  /**
   * The order decides which error is reported: missing ids, then the session, then the panel, then
   * whether they belong together. With an archived session and an unknown panel, the answer is
   * that the session is archived.
   */
  validatePanelSessionOwnership(panelId: Id, expectedSessionId: Id): ValidationResult {
    // Turns null into undefined, which is all that the result type allows.
    const ids = { panelId: panelId ?? undefined, sessionId: expectedSessionId ?? undefined };
    if (!panelId) return { valid: false, error: 'Panel ID is required', ...ids };
    if (!expectedSessionId) return { valid: false, error: 'Session ID is required', ...ids };
    const session = this.validateSessionExists(expectedSessionId);
    // The spread carries `expected` along, so an event for a panel of an archived session is also
    // logged as skipped, not as failed.
    if (!session.valid) return { ...session, panelId };
    const panel = this.lookups.getPanel(panelId);
    if (!panel) return { valid: false, error: `Panel ${panelId} not found`, ...ids };
    if (panel.sessionId !== expectedSessionId) {
      const error = `Panel ${panelId} belongs to session ${panel.sessionId}, not ${expectedSessionId}`;
      return { valid: false, error, ...ids };
    }
    return { valid: true, ...ids };
  }

  /**
   * Without an expected session the event's own id is looked up; with one, the two must be equal
   * before the session is looked up.
   */
  validateEventContext(event: EventIdentity | null | undefined, expectedSessionId?: Id): ValidationResult {
    if (!event) return { valid: false, error: 'Event data is required' };
    // Spreading an empty object leaves `sessionId` out of the result altogether.
    const expected = expectedSessionId ? { sessionId: expectedSessionId } : {};
    if (!event.sessionId) return { valid: false, error: 'Event must contain sessionId', ...expected };
    if (!expectedSessionId) return this.validateSessionExists(String(event.sessionId));
    // Nothing is converted here: the number 7 does not match an expected '7', though without an
    // expectation it would be looked up as '7'.
    if (event.sessionId !== expectedSessionId) {
      const error = `Event sessionId ${event.sessionId} does not match expected ${expectedSessionId}`;
      return { valid: false, error, ...expected };
    }
    return this.validateSessionExists(expectedSessionId);
  }

  /**
   * What the caller expects comes before what the event says, and a panel before a session. If
   * only session s1 is expected, an event with nothing but panel p1 fails, because it must then
   * name its session.
   */
  validatePanelEventContext(
    event: EventIdentity | null | undefined,
    expectedPanelId?: Id,
    expectedSessionId?: Id,
  ): ValidationResult {
    if (!event) return { valid: false, error: 'Event data is required' };
    if (expectedPanelId) return this.validateExpectedPanel(event, expectedPanelId, expectedSessionId);
    if (expectedSessionId) return this.validateEventContext(event, expectedSessionId);
    if (event.panelId) return this.validatePanelExists(String(event.panelId));
    if (event.sessionId) return this.validateSessionExists(String(event.sessionId));
    return { valid: false, error: 'Event must contain either panelId or sessionId' };
  }

  /**
   * The session is compared with the panel's stored owner, not with the event's `sessionId`, so an
   * event need only name its panel.
   */
  private validateExpectedPanel(event: EventIdentity, panelId: string, sessionId: Id): ValidationResult {
    const expected = { panelId, ...(sessionId ? { sessionId } : {}) };
    if (!event.panelId) {
      const error = 'Event must contain panelId when panel context is expected';
      return { valid: false, error, ...expected };
    }
    if (event.panelId !== panelId) {
      const error = `Event panelId ${event.panelId} does not match expected ${panelId}`;
      return { valid: false, error, ...expected };
    }
    // With no session expected, the panel merely has to exist, and the result names its owner.
    return sessionId
      ? this.validatePanelSessionOwnership(panelId, sessionId)
      : this.validatePanelExists(panelId);
  }
}

/**
 * Does nothing for a valid result, so callers can pass on whatever they got.
 */
export function logValidationFailure(context: string, validation: ValidationResult): void {
  if (validation.valid) return;
  const { error, sessionId, panelId } = validation;
  // Picks the fields one by one to keep `valid` and `expected` out of the log.
  const details = { error, sessionId, panelId };
  if (validation.expected) console.log(`[Validation] ${context} skipped:`, details);
  else console.error(`[Validation] ${context} failed:`, details);
}

/** The answer to a request that names something wrong. */
export function createValidationError(validation: ValidationResult): { success: false; error: string } {
  // `||` also replaces an empty message, so the answer never carries a blank error.
  return { success: false, error: validation.error || 'Validation failed' };
}

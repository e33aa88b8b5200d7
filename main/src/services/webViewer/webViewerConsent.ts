/*
 * Decides whether a run needs the person's permission for a tab, puts the question and keeps the
 * resulting grants in memory. Questions and grants are tied to a principal and an epoch, so they
 * count for one document; `onNavigation` carries them along or ends them. A question leaves the
 * list through `settle`, whether by answer, timeout, navigation or revocation, and that one place
 * resolves everybody who waits on it. The session's own disposal aside, each change is both
 * audited and told to listeners.
 */
import { randomUUID } from 'node:crypto';
import type {
  WebConsentEvent,
  WebConsentGrant,
  WebConsentRequest,
  WebTabCapability,
} from '../../../../shared/types/webViewer';
import type { NewWebEvent } from '../../database/repositories/webTabs';
import type { ConsentView } from './webViewerManager';

export const PROMPT_TIMEOUT_MS = 5 * 60_000;
const MAX_REASON = 300;

export interface AgentSwitches {
  agentObserve: boolean;
  agentDrive: boolean;
}

type Subject = Pick<ConsentView, 'openedBy' | 'openedByRunId' | 'humanTouched' | 'partitionHumanTouched'>;

/** "free": a run may do as it likes in a tab of its own, as long as no person has used it or one that shares its cookies. */
export function consentRequirement(
  capability: WebTabCapability,
  callerRunId: string,
  subject: Subject,
  { agentObserve, agentDrive }: AgentSwitches,
): 'disabled' | 'free' | 'grant' {
  // Observing needs the first switch, driving needs both. This comes before ownership, so a switch
  // that is off also closes a run's own tabs.
  if (!agentObserve || (capability === 'drive' && !agentDrive)) return 'disabled';
  const isOwn = subject.openedBy === 'agent' && subject.openedByRunId === callerRunId;
  // Ownership is by run, not by session: a tab opened by an earlier run in the same session needs
  // a grant. So does the run's own untouched tab once a person has used another tab in its
  // partition.
  return isOwn && !subject.humanTouched && !subject.partitionHumanTouched ? 'free' : 'grant';
}

/** What was allowed holds for one document. */
interface Bound {
  principal: string | null;
  epoch: number;
}

/**
 * Adds the principal and epoch to the public form. They are compared by `findGrant` and taken off
 * by `publicGrant` before a grant leaves the class.
 */
interface Grant extends WebConsentGrant, Bound {}

export interface ConsentAsk extends Bound {
  sessionId: string;
  tabId: string;
  runId: string;
  capability: WebTabCapability;
  reason: string | null;
}

export type ConsentError = 'consent_denied' | 'consent_timeout' | 'origin_changed';
export type ConsentResult = { ok: true; grantId: string } | { ok: false; error: ConsentError };

/**
 * One question can have several waiters, when a run asks for the same thing again while it is
 * open. All of them get the same result.
 */
interface Prompt extends Bound {
  request: WebConsentRequest;
  timer: NodeJS.Timeout;
  waiters: ((result: ConsentResult) => void)[];
}

export interface WebViewerConsentDeps {
  clock: () => number;
  promptTimeoutMs: number;
  audit: (event: NewWebEvent) => void;
  tell: (event: WebConsentEvent) => void;
}

/** Asks the person what agents may do in the tabs, and remembers the answers until the pages go. */
export class WebViewerConsent {
  private readonly grants = new Map<string, Grant>();
  private readonly prompts = new Map<string, Prompt>();

  constructor(private readonly deps: WebViewerConsentDeps) {}

  findGrant(
    runId: string,
    tabId: string,
    capability: WebTabCapability,
    principal: string | null,
    epoch: number,
  ): WebConsentGrant | null {
    // A grant to drive also allows observing, not the other way round. The epoch must be equal,
    // not merely close: a grant at epoch 4 says nothing about epoch 5 unless `onNavigation` has
    // moved it there.
    const found = [...this.grants.values()].find(
      (grant) =>
        grant.runId === runId &&
        grant.tabId === tabId &&
        (capability === 'observe' || grant.capability === 'drive') &&
        grant.epoch === epoch &&
        grant.principal === principal,
    );
    return found ? publicGrant(found) : null;
  }

  /** What is open, and what holds, in one session or in all. */
  list(sessionId?: string): { requests: WebConsentRequest[]; grants: WebConsentGrant[] } {
    const isWanted = (one: { sessionId: string }) => !sessionId || one.sessionId === sessionId;
    return {
      requests: [...this.prompts.values()].map(({ request }) => request).filter(isWanted),
      grants: [...this.grants.values()].filter(isWanted).map(publicGrant),
    };
  }

  /** Ends when the person has answered, or when there is nothing left to answer. Never rejects. */
  request(ask: ConsentAsk): Promise<ConsentResult> {
    const { sessionId, tabId, runId, capability, principal, epoch, reason } = ask;
    const grant = this.findGrant(runId, tabId, capability, principal, epoch);
    if (grant) return Promise.resolve({ ok: true, grantId: grant.grantId });
    // The capability must be the same here, unlike in `findGrant`: a wish to observe does not join
    // an open question about driving. One that does join leaves the first reason on display.
    const open = [...this.prompts.values()].find(
      ({ request, ...bound }) =>
        request.runId === runId &&
        request.tabId === tabId &&
        request.capability === capability &&
        bound.principal === principal &&
        bound.epoch === epoch,
    );
    if (open) return new Promise((resolve) => open.waiters.push(resolve));

    const requestId = randomUUID();
    const request: WebConsentRequest = {
      ...{ requestId, sessionId, tabId, runId, capability },
      origin: principal,
      reason: reason?.slice(0, MAX_REASON) || null,
      requestedAt: this.deps.clock(),
    };
    const timer = setTimeout(
      () => this.settle(requestId, { ok: false, error: 'consent_timeout' }),
      this.deps.promptTimeoutMs,
    );
    return new Promise((resolve) => {
      // Stored before anybody is told, so a listener that answers at once finds the question.
      this.prompts.set(requestId, { request, principal, epoch, timer, waiters: [resolve] });
      this.audit(request, 'consent_requested', capability);
      this.deps.tell({ kind: 'requested', sessionId, request });
    });
  }

  /** False when the question is gone. */
  respond(requestId: string, decision: 'allow' | 'deny'): boolean {
    const prompt = this.prompts.get(requestId);
    if (!prompt) return false;
    if (decision === 'deny') {
      this.settle(requestId, { ok: false, error: 'consent_denied' });
      return true;
    }
    // Taken from the stored question, not from the original ask. If it was asked at epoch 4 and
    // the page then moved within its document to 5, the grant is made for 5.
    const { request, principal, epoch } = prompt;
    const { sessionId, tabId, runId, capability } = request;
    const grantId = randomUUID();
    this.grants.set(grantId, {
      ...{ grantId, sessionId, tabId, runId, capability, principal, epoch },
      origin: principal,
      grantedAt: this.deps.clock(),
    });
    // Comes after the grant is stored: those who wait look it up again as soon as they continue,
    // and would otherwise be refused.
    this.settle(requestId, { ok: true, grantId });
    this.deps.tell({ kind: 'grants', sessionId, tabId });
    return true;
  }

  /** Moving within a document changes nothing. Whatever else the page does, the person has not seen what comes. */
  onNavigation(tabId: string, next: Bound & { inPage: boolean }): void {
    // Both conditions count: a new document ends the permission even on the same site, and so does
    // a move within the page that ends with another principal.
    const follows = ({ principal }: Bound) => next.inPage && principal === next.principal;
    for (const grant of [...this.grants.values()]) {
      if (grant.tabId !== tabId) continue;
      if (follows(grant)) grant.epoch = next.epoch;
      else this.revokeGrant(grant, 'navigation');
    }
    for (const [requestId, prompt] of [...this.prompts]) {
      if (prompt.request.tabId !== tabId) continue;
      // The open question moves along too, so the person need not be asked twice. In the other
      // case the waiters are told `origin_changed`, which an agent can tell from a denial.
      if (follows(prompt)) prompt.epoch = next.epoch;
      else this.settle(requestId, { ok: false, error: 'origin_changed' });
    }
  }

  revokeRun(runId: string): void {
    this.revoke((one) => one.runId === runId, 'run_ended');
  }

  revokeTab(tabId: string, why = 'revoked'): void {
    this.revoke((one) => one.tabId === tabId, why);
  }

  /**
   * Grants are dropped first and without an audit entry, so `revoke` at the end finds only the
   * open questions. Those are settled as denied, which ends their timers and frees the waiting
   * calls.
   */
  disposeSession(sessionId: string): void {
    for (const grant of [...this.grants.values()]) {
      if (grant.sessionId !== sessionId) continue;
      this.grants.delete(grant.grantId);
      this.deps.tell({ kind: 'grants', sessionId, tabId: grant.tabId });
    }
    this.revoke((one) => one.sessionId === sessionId, 'session_disposed');
  }

  /** The program quits: nobody will answer any more. */
  disposeAll(): void {
    // A session comes up once per question and grant. The first pass clears it, and the later ones
    // find nothing to do.
    for (const { sessionId } of [...this.list().requests, ...this.list().grants])
      this.disposeSession(sessionId);
  }

  private revoke(isMeant: (one: WebConsentRequest | WebConsentGrant) => boolean, why: string): void {
    for (const grant of [...this.grants.values()]) if (isMeant(grant)) this.revokeGrant(grant, why);
    for (const [requestId, { request }] of [...this.prompts]) {
      if (isMeant(request)) this.settle(requestId, { ok: false, error: 'consent_denied' }, why);
    }
  }

  private revokeGrant(grant: Grant, why: string): void {
    this.grants.delete(grant.grantId);
    this.audit(grant, 'consent_revoked', why);
    this.deps.tell({ kind: 'grants', sessionId: grant.sessionId, tabId: grant.tabId });
  }

  /** The first one to settle a question decides. */
  private settle(requestId: string, result: ConsentResult, why?: string): void {
    const prompt = this.prompts.get(requestId);
    if (!prompt) return;
    // Removing the question first makes this happen once: a timeout that meets an answer, or a
    // listener that calls back in, finds no prompt and returns.
    this.prompts.delete(requestId);
    clearTimeout(prompt.timer);
    const { request, waiters } = prompt;
    const { sessionId, tabId, capability } = request;
    if (result.ok) this.audit(request, 'consent_granted', why ?? capability);
    else {
      // The trail knows no kind of its own for `origin_changed`: it is recorded as
      // `consent_denied`, with the error or the given cause as its detail.
      const kind = result.error === 'consent_timeout' ? 'consent_timeout' : 'consent_denied';
      this.audit(request, kind, why ?? result.error);
    }
    this.deps.tell({ kind: 'resolved', sessionId, requestId, tabId });
    for (const resolve of waiters) resolve(result);
  }

  private audit(
    { sessionId, tabId, runId, origin }: WebConsentRequest | WebConsentGrant,
    kind: string,
    detail: string,
  ): void {
    this.deps.audit({ sessionId, tabId, runId, origin, kind, detail });
  }
}

/**
 * Builds a new object, so a caller that changes it does not alter the stored grant.
 */
const publicGrant = ({ principal: _principal, epoch: _epoch, ...grant }: Grant): WebConsentGrant => grant;

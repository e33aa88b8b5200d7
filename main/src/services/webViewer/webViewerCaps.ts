/** How many tabs a session may have, and which pages give way when too many are loaded. */

export interface CapLimits {
  /** Open tabs in a session. */
  maxTabs: number;
  /** Loaded pages in a session, and in all sessions together. */
  maxLoadedViews: number;
  maxLoadedViewsGlobal: number;
  /** How long a page stays loaded for an agent that has read it. */
  pinTtlMs: number;
  /** So many tabs may agents open in a session within this time. */
  agentOpenBurst: number;
  agentOpenWindowMs: number;
}

export const DEFAULT_CAP_LIMITS: CapLimits = {
  maxTabs: 20,
  maxLoadedViews: 4,
  maxLoadedViewsGlobal: 10,
  pinTtlMs: 5 * 60_000,
  agentOpenBurst: 5,
  agentOpenWindowMs: 60_000,
};

export interface EvictionCandidate {
  tabId: string;
  sessionId: string;
  openedBy: 'user' | 'agent';
  loaded: boolean;
  visible: boolean;
  lastActiveAt: number;
  lastAgentReadAt: number | null;
}

export function isPinned(
  { openedBy, lastAgentReadAt }: EvictionCandidate,
  now: number,
  { pinTtlMs }: CapLimits = DEFAULT_CAP_LIMITS,
): boolean {
  return openedBy === 'agent' || (lastAgentReadAt !== null && now - lastAgentReadAt < pinTtlMs);
}

export type OpenVerdict = { ok: true } | { ok: false; error: 'tab_limit_reached' | 'rate_limited' };

/** `agentOpens`: when agents have opened tabs in the session. */
export function checkOpen(
  tabCount: number,
  openedBy: 'user' | 'agent',
  agentOpens: readonly number[],
  now: number,
  { maxTabs, agentOpenBurst, agentOpenWindowMs }: CapLimits = DEFAULT_CAP_LIMITS,
): OpenVerdict {
  if (tabCount >= maxTabs) return { ok: false, error: 'tab_limit_reached' };
  const recent = agentOpens.filter((at) => now - at < agentOpenWindowMs).length;
  if (openedBy === 'agent' && recent >= agentOpenBurst) return { ok: false, error: 'rate_limited' };
  return { ok: true };
}

/** The tabs whose pages are to go. What the person sees stays, and what an agent uses goes last. */
export function selectEvictions(
  candidates: readonly EvictionCandidate[],
  now: number,
  options: { protectTabId: string; limits?: CapLimits },
): string[] {
  const { protectTabId, limits = DEFAULT_CAP_LIMITS } = options;
  const loaded = candidates.filter((tab) => tab.loaded);
  const inOrder = loaded
    .filter((tab) => !tab.visible && tab.tabId !== protectTabId)
    .map((tab) => ({ ...tab, isPinned: isPinned(tab, now, limits) }))
    .sort((a, b) => Number(a.isPinned) - Number(b.isPinned) || a.lastActiveAt - b.lastActiveAt);

  const evicted = new Set<string>();
  const evictDownTo = (limit: number, isCounted: (tab: EvictionCandidate) => boolean) => {
    const staying = () => loaded.filter((tab) => isCounted(tab) && !evicted.has(tab.tabId)).length;
    for (const tab of inOrder.filter(isCounted)) {
      if (staying() <= limit) return;
      evicted.add(tab.tabId);
    }
  };
  for (const session of new Set(loaded.map(({ sessionId }) => sessionId))) {
    evictDownTo(limits.maxLoadedViews, ({ sessionId }) => sessionId === session);
  }
  evictDownTo(limits.maxLoadedViewsGlobal, () => true);
  return [...evicted];
}

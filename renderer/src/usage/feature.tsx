/** How much of the person's subscriptions is used, at the foot of the rail. */
import { useEffect } from 'react';
import { AGENT_PROVIDER_LABELS } from '../../../shared/agents/providers';
import { USAGE_PROVIDERS, type UsageWindow } from '../../../shared/types/providerUsage';
import { Meter } from '../components/rail/Meter';
import { fromSubscription, mainProcess, queries } from '../data/mainProcess';
import { useLiveQuery } from '../data/useLiveQuery';
import { useWindowFocus } from '../data/useWindowFocus';
import type { Feature } from '../features';

/**
 * Shows one meter for each provider with a known percentage, and nothing at all while there is
 * none.
 */
export const feature: Feature = {
  Meters: () => {
    // A pushed state is complete, so it replaces the earlier one instead of being merged into it.
    const { data } = useLiveQuery(
      queries.providerUsage.get.queryOptions(),
      fromSubscription(mainProcess.providerUsage.onChanged, undefined),
      (_, state) => state,
    );
    // Each question starts a process, so nobody asks while nobody looks.
    const ask = () => void mainProcess.providerUsage.refresh.mutate().catch(() => {});
    // Asks once at the start, and `useWindowFocus` takes care of later. The answer is not read
    // here, since new numbers arrive through the subscription above; a failed refresh leaves the
    // last ones standing.
    useEffect(ask, []);
    useWindowFocus(ask);
    const known = USAGE_PROVIDERS.flatMap((provider) => {
      // The most pressing comes first.
      const window = data?.[provider]?.windows.find(({ usedPercent }) => usedPercent !== null);
      // Compared with null above, so a window with 0 percent used still gets its meter.
      return window ? [{ provider, window }] : [];
    });
    if (known.length === 0) return null;
    return (
      <div className="meters">
        {known.map(({ provider, window }) => (
          <Meter
            key={provider}
            name={AGENT_PROVIDER_LABELS[provider]}
            percent={Math.round(window.usedPercent ?? 0)}
            of={spanInWords(window)}
          />
        ))}
      </div>
    );
  },
};

const HOUR_MINUTES = 60;
const DAY_MINUTES = 24 * HOUR_MINUTES;

/**
 * Names the span of a window: 300 minutes become "5 h", 10080 "the week" and 43200 "30 days".
 * Without a length, or with 0, the window's own label is used.
 */
function spanInWords({ windowMinutes, label }: UsageWindow): string {
  if (!windowMinutes) return label;
  if (windowMinutes === 7 * DAY_MINUTES) return 'the week';
  return windowMinutes < DAY_MINUTES
    ? `${Math.round(windowMinutes / HOUR_MINUTES)} h`
    : `${Math.round(windowMinutes / DAY_MINUTES)} days`;
}

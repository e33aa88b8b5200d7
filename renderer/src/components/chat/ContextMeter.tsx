/*
 * Shows a percentage as a gauge and as text, and offers a fresh start once the share is high.
 */
import type { CSSProperties } from 'react';
import { Button } from '../basics/Button';
import { classes } from '../classes';

/**
 * Inclusive: at 79 there is only the gauge, at 80 the `full` look and the button join it.
 */
const NEARLY_FULL_PERCENT = 80;

interface ContextMeterProps {
  /**
   * Printed as it comes and handed to the stylesheet as `--v`, so rounding is up to the caller.
   */
  percent: number;
  /** "118k of 200k tokens" */
  exactly: string;
  onStartFresh: () => void;
}

/** How full the agent's memory of this conversation is. */
export function ContextMeter({ percent, exactly, onStartFresh }: ContextMeterProps) {
  const isNearlyFull = percent >= NEARLY_FULL_PERCENT;
  return (
    <>
      <span className={classes('ctx', isNearlyFull && 'full')} title={exactly}>
        <i style={{ '--v': `${percent}%` } as CSSProperties} />
        {percent}%<span className="roomy"> of context</span>
      </span>
      {isNearlyFull && (
        <Button look="bare" isSmall onClick={onStartFresh}>
          Start fresh
        </Button>
      )}
    </>
  );
}

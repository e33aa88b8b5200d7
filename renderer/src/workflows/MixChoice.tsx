/*
 * Shows the runtime mix of a workflow as two choices, who works and who checks, and turns a choice
 * back into a mix. workerOf and checkerOf read a mix; choose searches RUNTIME_MIXES for the one
 * that reads as the wanted pair and stores it through chooseMix. A pair that no mix matches
 * changes nothing.
 */
import { AGENT_PROVIDER_LABELS } from '../../../shared/agents/providers';
import {
  DEFAULT_RUNTIME_MIX,
  isMixedRuntimeMix,
  primaryProviderForMix,
  RUNTIME_MIXES,
  type RuntimeMix,
  VERIFICATION_AGENT_KEYS,
} from '../../../shared/tuning';
import type { Workflow } from '../../../shared/types/workflowRows';
import { isHalvoranWorkflowName } from '../../../shared/types/workflows';
import { Segments } from '../components/basics/Segments';
import { attempt } from '../overlays/toastMessages';
import { chooseMix } from './deeds';

const PROVIDERS = (['claude', 'codex'] as const).map((id) => ({ id, label: AGENT_PROVIDER_LABELS[id] }));
type MixedProvider = (typeof PROVIDERS)[number]['id'];

const workerOf = (mix: RuntimeMix): MixedProvider => primaryProviderForMix(mix);
/**
 * The checker is the worker unless the mix is a mixed one. Mixed and led by claude gives true !==
 * true, so codex checks; unmixed and led by codex gives false !== false, so codex checks as well.
 */
const checkerOf = (mix: RuntimeMix): MixedProvider => {
  const isClaude = (workerOf(mix) === 'claude') !== isMixedRuntimeMix(mix);
  return isClaude ? 'claude' : 'codex';
};

/** Whose agents do the steps of a workflow, and whose check them. */
export function MixChoice({ workflow }: { workflow: Workflow }) {
  const { name, runtime_mix } = workflow;
  const mix = runtime_mix ?? DEFAULT_RUNTIME_MIX;
  const choose = (worker: MixedProvider, checker: MixedProvider) => {
    const chosen = RUNTIME_MIXES.find((one) => workerOf(one) === worker && checkerOf(one) === checker);
    if (chosen) void attempt(() => chooseMix(workflow, chosen));
  };
  if (!isHalvoranWorkflowName(name)) return null;
  // Without checks the second dial is left out, and a newly chosen worker is passed as the checker
  // too, which asks for an unmixed mix.
  const hasChecks = VERIFICATION_AGENT_KEYS[name].length > 0;
  return (
    <>
      <span className="dial">
        <span className="dim">Does the work</span>
        <Segments
          label="Does the work"
          options={PROVIDERS}
          value={workerOf(mix)}
          onChange={(worker) => choose(worker, hasChecks ? checkerOf(mix) : worker)}
        />
      </span>
      {hasChecks && (
        <span className="dial">
          <span className="dim">Checks it</span>
          <Segments
            label="Checks it"
            options={PROVIDERS}
            value={checkerOf(mix)}
            onChange={(checker) => choose(workerOf(mix), checker)}
          />
        </span>
      )}
    </>
  );
}

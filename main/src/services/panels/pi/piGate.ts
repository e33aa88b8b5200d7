/** The gate before the tool calls of pi, which has no tools of ours, no sub-agents and no way to ask by itself. */
import { type ExtensionApi, installGate } from '../omp/gate/gateRuntime';

export default function halvoranPiGate(api: ExtensionApi): void {
  installGate(api, 'pi');
}

/** OMP loads this file into its own process and asks it before each tool call. The build makes it whole by itself. */
import { type ExtensionApi, installGate } from './gateRuntime';

export default function halvoranOmpGate(api: ExtensionApi & { setLabel?: (label: string) => void }): void {
  api.setLabel?.('halvoran gate');
  installGate(api, 'omp');
}

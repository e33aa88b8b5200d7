import { OMP_SUPERVISE_CAPABILITY, type OmpPrincipal } from '../../../../shared/types/ompCommand';

const MEANS_NO = ['', '0', 'false', 'off', 'no'];

/** The person at this computer. May command the fleet in Vesk mode, or where the environment says so. */
export function resolveOmpPrincipal(veskMode = false): OmpPrincipal {
  const wish = process.env.HALVORAN_OMP_SUPERVISE?.trim().toLowerCase() ?? '';
  const mayCommand = veskMode || !MEANS_NO.includes(wish);
  return { userId: 'local', capabilities: new Set(mayCommand ? [OMP_SUPERVISE_CAPABILITY] : []) };
}

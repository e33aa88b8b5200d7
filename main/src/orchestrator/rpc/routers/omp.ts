import { hasSupervise } from '../../../../../shared/types/ompCommand';
import { toFleetView } from '../../omp/registryContract';
import { requireField } from '../context';
import { protectedProcedure, router } from '../procedures';

/** Looks at OMP's fleet. Commands have a router of their own. */
export const ompRouter = router({
  fleetSnapshot: protectedProcedure.query(async ({ ctx }) =>
    toFleetView(await requireField(ctx, 'ompControlPlane').readSnapshot()),
  ),
  /** Whether the person may command the fleet, and it can be reached. */
  canCommand: protectedProcedure.query(
    ({ ctx: { capabilities = new Set(), isOmpFleetReachable = false } }) =>
      isOmpFleetReachable && hasSupervise({ capabilities }),
  ),
});

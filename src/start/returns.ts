/*
 * Hangs on the outbox what undoes a rejected return or a refused cancellation, each module loaded
 * when its hook is called.
 */
import { outboxHooks } from '#services/outbox/hooks.ts';

export function wireReturns(): void {
  outboxHooks.hang({
    compensateRejectedReturn: async (...args) =>
      (await import('#services/sales/returns/compensate.ts')).compensateRejectedReturn(...args),
    undoRefusedCancellation: async (...args) =>
      (await import('#services/sales/cancellation/cancel-order.ts')).undoRefusedCancellation(...args),
  });
}

/*
 * Passes HTTP exchanges on to the network usage record, loaded on demand.
 */
import { httpExchanged } from '#services/cloud/signals.ts';

export function wireSettings(): void {
  httpExchanged.subscribe(async (exchange) =>
    (await import('#services/settings/network-usage.ts')).recordHttpExchange(exchange),
  );
}

import { httpExchanged } from '#services/cloud/signals.ts';
import { recordHttpExchange } from '#services/settings/network-usage.ts';

export function wireSettings(): void {
  httpExchanged.subscribe(recordHttpExchange);
}

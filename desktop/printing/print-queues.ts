/*
 * Narrows the system's printers to those that can take RAW data and puts the likeliest receipt
 * printer on top.
 */
import type { RawPrinter, SystemPrinter } from '#platform/bridge/payloads.ts';
import { isLikelyThermalQueue, isSafeSelectableQueue } from '#platform/bridge/queue-classifier.ts';

function classifyPrinter(printer: SystemPrinter): RawPrinter | null {
  if (!isSafeSelectableQueue(printer)) return null;
  const { name, displayName, description, isDefault } = printer;
  const likelyThermal = isLikelyThermalQueue(printer);
  // The name is trimmed here, just as raw-handlers.ts trims the names it allows for a write.
  return { name: name.trim(), displayName, description, isDefault, likelyThermal, kind: 'queue' };
}

/** The queues fit for RAW printing: likely receipt printers first, then the default one, then by name. */
export function rankRawTargets(printers: SystemPrinter[]): RawPrinter[] {
  // A refused printer becomes an empty list, which flatMap removes. In the sort, a difference of 0
  // passes the decision on to the next criterion.
  return printers
    .flatMap((printer) => classifyPrinter(printer) ?? [])
    .sort(
      (a, b) =>
        Number(b.likelyThermal) - Number(a.likelyThermal) ||
        Number(b.isDefault) - Number(a.isDefault) ||
        a.name.localeCompare(b.name),
    );
}

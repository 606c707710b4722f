import { forceReconnectPrinter, resumePrintQueue } from '#services/printing/triggers.ts';
import { engineHooks } from '#services/sync/engine/hooks.ts';

export function wirePrinting(): void {
  engineHooks.hang({ forceReconnectPrinter });
  void resumePrintQueue();
}

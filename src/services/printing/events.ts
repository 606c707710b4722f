import { createSignal } from '#lib/signal.ts';
import { nowMs } from '#lib/time.ts';
import type { ConnectionStatus } from './types.ts';

type Happening =
  | { type: 'status_changed'; printerId: string; data: { status: ConnectionStatus; error?: string } }
  | { type: 'connection_lost'; printerId: string; data: { reason: string } }
  | { type: 'connection_restored'; printerId: string }
  | { type: 'print_completed'; printerId: string; data: { jobId: string; duration: number } }
  | { type: 'print_failed'; printerId: string; data: { jobId: string; error: string } }
  | { type: 'queue_updated'; data: { queueSize: number; pendingCount: number } };

type PrinterEvent = Happening & { timestamp: number };

const signal = createSignal<PrinterEvent>('[PrinterEvents]');

export const printerEvents = {
  emit: (happening: Happening): void => signal.emit({ ...happening, timestamp: nowMs() }),
  onAll: signal.subscribe,
};

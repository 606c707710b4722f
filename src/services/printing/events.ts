/*
 * Passes news about printers, print jobs, discovery and the queue from the code that causes it to
 * whoever subscribed. An emit stamps the event with the time, puts it in a short history, then
 * calls the listeners of its own topic and after them those of "all". Listeners and history live
 * in this module, so the whole program shares them. A change to the printer list itself travels
 * apart from this, through a signal, and watchPrinters joins both kinds for screens that just need
 * to redraw.
 */
import { createSignal } from '#lib/signal.ts';
import { nowMs } from '#lib/time.ts';
import { holderChanged } from './other-windows.ts';
import type { ConnectionStatus, FoundPrinter } from './types.ts';

type Happening =
  | { type: 'status_changed'; printerId: string; data: { status: ConnectionStatus; error?: string } }
  | { type: 'connection_lost'; printerId: string; data: { reason: string } }
  | { type: 'connection_restored'; printerId: string }
  | { type: 'print_started'; printerId: string; data: { jobId: string } }
  | { type: 'print_completed'; printerId: string; data: { jobId: string; duration: number } }
  | { type: 'print_failed'; printerId: string; data: { jobId: string; error: string } }
  | { type: 'discovery_started'; data: { types: readonly string[] } }
  | { type: 'discovery_found'; data: { printer: FoundPrinter } }
  | { type: 'discovery_completed'; data: { count: number } }
  | { type: 'queue_updated'; data: { queueSize: number; pendingCount: number } };

/**
 * Discovery and queue events carry no printerId. The optional field lets getPrinterHistory compare
 * it on any event without narrowing the type first.
 */
type PrinterEvent = Happening & { printerId?: string; timestamp: number };
type Listener = (event: PrinterEvent) => unknown;
type Topic = PrinterEvent['type'] | 'all';

const MAX_HISTORY_SIZE = 100;

const listeners = new Map<Topic, Set<Listener>>();
let history: PrinterEvent[] = [];

/** A printer was added, changed or removed. */
export const printersChanged = createSignal('[PrinterEvents]');

const off = (topic: Topic, listener: Listener): void => void listeners.get(topic)?.delete(listener);

function on(topic: Topic, listener: Listener): () => void {
  // A Set holds a function once per topic: registering it twice still gives one call per event,
  // and the first unsubscribe ends both registrations.
  listeners.set(topic, (listeners.get(topic) ?? new Set()).add(listener));
  return () => off(topic, listener);
}

function tell(topic: Topic, event: PrinterEvent): void {
  // Loops over a copy, so a listener may unsubscribe itself or add others during the call without
  // changing who hears this event.
  for (const listener of [...(listeners.get(topic) ?? [])]) {
    try {
      listener(event);
    } catch (error) {
      console.error(topic === 'all' ? '[PrinterEvents] All-listener error:' : '[PrinterEvents] Listener error:', error);
    }
  }
}

function emit(happening: Happening): void {
  const event = { ...happening, timestamp: nowMs() };
  // The event is stored before anyone is told, so a listener that reads the history finds it
  // there. The 101st event pushes out the oldest.
  history = [...history, event].slice(-MAX_HISTORY_SIZE);
  tell(event.type, event);
  tell('all', event);
}

export const printerEvents = {
  on,
  off,
  emit,
  onAll: (listener: Listener) => on('all', listener),
  removeAllListeners: () => listeners.clear(),

  // A count of 0 gives everything, since slice(-0) is slice(0); a count of 5 gives the five
  // latest, oldest first.
  getHistory: (count = 0): PrinterEvent[] => history.slice(-count),
  getPrinterHistory: (printerId: string, count = 0): PrinterEvent[] =>
    history.filter((event) => event.printerId === printerId).slice(-count),
  clearHistory(): void {
    history = [];
  },

  emitStatusChanged: (printerId: string, status: ConnectionStatus, error?: string) =>
    emit({ type: 'status_changed', printerId, data: { status, error } }),
  emitConnectionLost: (printerId: string, reason: string) =>
    emit({ type: 'connection_lost', printerId, data: { reason } }),
  emitConnectionRestored: (printerId: string) => emit({ type: 'connection_restored', printerId }),
  emitPrintStarted: (printerId: string, jobId: string) => emit({ type: 'print_started', printerId, data: { jobId } }),
  emitPrintCompleted: (printerId: string, jobId: string, duration: number) =>
    emit({ type: 'print_completed', printerId, data: { jobId, duration } }),
  emitPrintFailed: (printerId: string, jobId: string, error: string) =>
    emit({ type: 'print_failed', printerId, data: { jobId, error } }),
  emitDiscoveryStarted: (types: readonly string[]) => emit({ type: 'discovery_started', data: { types } }),
  emitDiscoveryFound: (printer: FoundPrinter) => emit({ type: 'discovery_found', data: { printer } }),
  emitDiscoveryCompleted: (count: number) => emit({ type: 'discovery_completed', data: { count } }),
  emitQueueUpdated: (queueSize: number, pendingCount: number) =>
    emit({ type: 'queue_updated', data: { queueSize, pendingCount } }),
};

/** Calls back whenever the printers, their connections or the queue may look different. */
export function watchPrinters(onChange: () => void): () => void {
  const topics = ['status_changed', 'connection_lost', 'connection_restored', 'queue_updated'] as const;
  // A new function for each watcher. Two watchers with the same onChange stay separate in the
  // Sets, and ending one leaves the other subscribed.
  const listener = () => onChange();
  const signals = [printersChanged.subscribe(listener), holderChanged.subscribe(listener)];
  const subscriptions = [...signals, ...topics.map((topic) => on(topic, listener))];
  return () => {
    for (const unsubscribe of subscriptions) unsubscribe();
  };
}

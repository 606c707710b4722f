/*
 * Fixed values for printing: storage keys that share the "printing:" prefix, connection and
 * discovery limits whose durations are in milliseconds, a default port and a baud rate, all
 * read-only to the type checker through `as const`.
 */
import { DAY_MS, SECOND_MS } from '#lib/time.ts';

export const STORAGE_KEYS = {
  PRINTERS: 'printing:printers',
  DEFAULT_PRINTER: 'printing:default_printer',
  LABEL_PRINTER: 'printing:label_printer',
  PRINT_QUEUE: 'printing:queue',
  DISCOVERY_CACHE: 'printing:discovery_cache',
} as const;

export const AUTO_CONNECT_CONFIG = {
  HEALTH_CHECK_INTERVAL: 30 * SECOND_MS,
  MAX_RETRY_ATTEMPTS: 5,
  INITIAL_RETRY_DELAY: SECOND_MS,
  MAX_RETRY_DELAY: 30 * SECOND_MS,
} as const;

export const DISCOVERY_CONFIG = { BLE_SCAN_DURATION: 10 * SECOND_MS, DEVICE_CACHE_TTL: DAY_MS } as const;

export const WIFI_PRINTER_CONFIG = { DEFAULT_PORT: 9100 } as const;

export const DEFAULT_BAUD_RATE = 9600;

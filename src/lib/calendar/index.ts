// Money is counted by the outlet's calendar, not the device's. A business date is YYYY-MM-DD in the outlet's zone.
export { resolveStoreTimezone } from '../time-zone.ts';
export * from './business-dates.ts';
export * from './date-groups.ts';
export * from './ranges.ts';
export * from './store-instants.ts';

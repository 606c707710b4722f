// Slips that left this device before their stamp had come. The customer is owed each of them again.
import { durableStorage } from '#platform/durable-storage.ts';

const KEY = 'fiscal:owed_slips';
const MOST = 500;

/** The ids of their sales and returns. */
export function owedSlips(): string[] {
  const stored = durableStorage.getJson(KEY);
  return Array.isArray(stored) ? stored.filter((id) => typeof id === 'string') : [];
}

export function oweSlip(documentId: string): void {
  const owed = owedSlips();
  if (!owed.includes(documentId)) durableStorage.setJson(KEY, [...owed, documentId].slice(-MOST));
}

export function settleSlip(documentId: string): void {
  const owed = owedSlips();
  if (owed.includes(documentId))
    durableStorage.setJson(
      KEY,
      owed.filter((id) => id !== documentId),
    );
}

/*
 * Floors the time left to whole hours, then to days from 24 hours up; below zero it reads as
 * expired.
 */
import { HOUR_MS, nowMs } from '#lib/time.ts';

export const EXPIRED = 'Expired';

export function timeLeftLabel(expiresAt: string, now = nowMs()): string {
  const hours = Math.floor((Date.parse(expiresAt) - now) / HOUR_MS);
  if (hours < 0) return EXPIRED;
  return hours < 24 ? `Expires in ${hours}h` : `Expires in ${Math.floor(hours / 24)}d`;
}

/*
 * Starts the adapter's background checks on mount, with their cleanup on unmount, and renders
 * nothing.
 */
import { useEffect } from 'react';
import { getUpdateAdapter } from '#services/updates/adapters.ts';

export function UpdateChecks(): null {
  useEffect(() => getUpdateAdapter().startBackgroundChecks(), []);
  return null;
}

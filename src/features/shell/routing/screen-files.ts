import { withTimeoutOr } from '#lib/async.ts';
import { loadAllIcons } from '#ui/index.ts';
import { RouteGate } from './route-gate.tsx';
import type { RouteCode } from './route-table.ts';

const files = import.meta.glob<RouteCode>(['/app/**/*.tsx', '!/app/_layout.tsx']);

/** On the device the drawings are there at once. A slow line brings them while the screen can be used already. */
const ICONS_WAIT_MS = 100;

export async function loadScreen(file: string): Promise<RouteCode> {
  const load = files[file];
  if (!load) throw new Error(`No screen in ${file}`);
  const [code] = await Promise.all([load(), withTimeoutOr(loadAllIcons(), ICONS_WAIT_MS, undefined)]);
  return { ...code, Gate: RouteGate };
}

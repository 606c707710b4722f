import { loadAllIcons } from '#ui/index.ts';
import { RouteGate } from './route-gate.tsx';
import type { RouteCode } from './route-table.ts';

const files = import.meta.glob<RouteCode>(['/app/**/*.tsx', '!/app/_layout.tsx']);

export async function loadScreen(file: string): Promise<RouteCode> {
  const load = files[file];
  if (!load) throw new Error(`No screen in ${file}`);
  const [code] = await Promise.all([load(), loadAllIcons()]);
  return { ...code, Gate: RouteGate };
}
